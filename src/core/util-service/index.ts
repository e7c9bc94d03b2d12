import { resolveObject } from '@/kernel/resolve'
import type { Services } from '@/kernel/services'
import * as countries from './countries'
import { Dialogs } from './dialogs'
import { getDocsUrl } from './docs'
import * as elements from '@/core/util/elements'
import * as form from '@/core/util/form'
import * as html from '@/core/util/html'
import * as input from './input'
import { formatFloat, formatPixelsSize, roundToDecimals, unformatFloat } from '@/core/util/numbers'
import { Opening } from './opening'
import * as promises from '@/core/util/promises'
import * as records from '@/core/util/records'
import * as sizes from '@/core/util/sizes'
import * as times from '@/core/util/times'
import * as trees from '@/core/util/trees'
import * as urls from '@/core/util/urls'

const plain = {
  ...elements,
  ...form,
  ...html,
  ...records,
  ...trees,
  ...urls,
  allPromises: promises.allPromises,
  filterEnabledSites: promises.filterEnabledSites,
  formatDuration: times.formatDuration,
  formatPixelsSize,
  isRichTextEditorSupported: input.isRichTextEditorSupported,
  promiseFails: promises.promiseFails,
  promiseWorks: promises.promiseWorks,
  readableTimestamp: times.readableTimestamp,
  roundToDecimals,
  sumFileSizes: sizes.sumFileSizes,
  supportsInputKeyboard: input.supportsInputKeyboard,
  timestamp: times.timestamp,
}

/** Functions whose first argument, the services, is given to them here. */
const needingServices = {
  ...countries,
  confirmDownloadSize: sizes.confirmDownloadSize,
  executeOrderedPromises: promises.executeOrderedPromises,
  focusElement: input.focusElement,
  formatFloat,
  formatTime: times.formatTime,
  formatTimeInstant: times.formatTimeInstant,
  getDocsUrl,
  hasRepeatedFilenames: sizes.hasRepeatedFilenames,
  isRichTextEditorEnabled: input.isRichTextEditorEnabled,
  readJSONFile: async (qx: Services, address: string) => (await qx.$qxHttp.get(address)).data,
  resolveObject,
  unformatFloat,
}

type Plain = typeof plain

type Served = {
  [Name in keyof typeof needingServices]: (typeof needingServices)[Name] extends (
    qx: Services,
    ...rest: infer Rest
  ) => infer Result
    ? (...rest: Rest) => Result
    : never
}

/** The general-purpose operations of the application, joined from the files of this folder. */
export interface Utilities
  extends Plain, Served, Pick<Dialogs, keyof Dialogs>, Pick<Opening, keyof Opening> {}

export class UtilitiesService {
  constructor(qx: Services) {
    const served = Object.entries(needingServices).map(([name, operation]) => [
      name,
      (operation as (...given: unknown[]) => unknown).bind(undefined, qx),
    ])
    const members = [new Dialogs(qx), new Opening(qx)].flatMap(boundMembers)
    Object.assign(this, plain, Object.fromEntries([...served, ...members]))
  }
}

/** The methods of a service with their names, each usable on its own. */
function boundMembers(service: object): [string, unknown][] {
  return Object.getOwnPropertyNames(Object.getPrototypeOf(service))
    .filter((name) => name !== 'constructor')
    .map((name) => [name, Reflect.get(service, name).bind(service)])
}

declare module '@/kernel/services' {
  interface Services {
    $qxUtil: Utilities
  }
}
