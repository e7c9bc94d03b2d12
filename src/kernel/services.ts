/**
 * Every service of the application by its name. A module adds its own beside the class:
 *
 *   declare module '@/kernel/services' { interface Services { $qxEvents: Events } }
 *
 * A service receives this view in its constructor and looks others up lazily, so circular
 * dependencies are fine.
 */
// eslint-disable-next-line @typescript-eslint/no-empty-object-type -- filled by the modules
export interface Services {}

export type ServiceName = keyof Services & string

export type ServiceClass<T = unknown> = new (qx: Services) => T
