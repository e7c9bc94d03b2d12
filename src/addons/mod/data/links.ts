/*
 * Maps web addresses of a database to what the app does with them: open a screen, or approve or
 * delete an entry. A pattern needs just one of its parameters, so isEnabled then checks for the
 * combination that the action requires. For example, "view.php?d=5&approve=3" fits the entry
 * pattern too, but its isEnabled turns it down. Each action finds the module or course through the
 * database's id in "d".
 */
import type { Services } from '@/kernel/services'
import { numberOf, type ActivityLink, type Link } from '@/core/components/course/activity/links'
import { editState, entryState } from './constants'

function findModule(qx: Services, { params, site }: Link) {
  return qx.$qxCourse.getModuleBasicInfoByInstance(parseInt(params.d, 10), 'data', site.getId())
}

async function toScreen(qx: Services, link: Link, state: string, more: object) {
  const module = await findModule(qx, link)
  return { state, params: { module, moduleid: module.id, courseid: module.course, ...more } }
}

/**
 * Returns a function, so the course is looked up only when the command asks for it, and not at all
 * if the link already has it.
 */
function targetOf(qx: Services, link: Link, entryid = 0) {
  return async () => ({
    dataid: parseInt(link.params.d, 10),
    entryid,
    courseid: link.courseId ?? (await findModule(qx, link)).course,
    siteId: link.site.getId(),
  })
}

export const links: Record<string, ActivityLink> = {
  entry: {
    pattern: /\/mod\/data\/view\.php.*[?&](d|rid|page|group|mode)=\d+/,
    isEnabled: (_qx, { params }) => params.d && (params.mode === 'single' || params.rid),
    open(qx, link) {
      const { group, mode, page, rid } = link.params
      // If a link names an entry and no page, the default page 1 would open another entry.
      const isByPage = mode === 'single' && (numberOf(page) || !numberOf(rid))
      // So "mode=single&page=3&rid=9" opens page 3, "mode=single&rid=9" entry 9, and "mode=single"
      // alone page 1.
      const which = isByPage ? { page: numberOf(page) ?? 1 } : { entryid: numberOf(rid) }
      return toScreen(qx, link, entryState, { group: numberOf(group), ...which })
    },
  },
  approve: {
    pattern: /\/mod\/data\/view\.php.*[?&](d|approve|disapprove)=\d+/,
    isEnabled: (_qx, { params }) => params.d && (params.approve || params.disapprove),
    async run(qx, link) {
      const { confirmAndApprove } = await import('./commands')
      const approved = numberOf(link.params.approve)
      // With both parameters "approve" wins; `approved` has no number when the link disapproves,
      // which also makes the last argument below false.
      const target = targetOf(qx, link, approved ?? numberOf(link.params.disapprove))
      await confirmAndApprove(qx, target, !!approved)
    },
  },
  delete: {
    pattern: /\/mod\/data\/view\.php.*[?&](d|delete)=\d+/,
    isEnabled: (_qx, { params }) => params.d && params.delete,
    async run(qx, link) {
      const { confirmAndDelete } = await import('./commands')
      await confirmAndDelete(qx, targetOf(qx, link, numberOf(link.params.delete)))
    },
  },
  edit: {
    pattern: /\/mod\/data\/edit\.php.*[?&](d|rid)=\d+/,
    // "rid" is not required, so a link without an entry opens the editor too.
    isEnabled: (_qx, { params }) => params.d,
    open: (qx, link) => toScreen(qx, link, editState, { entryid: numberOf(link.params.rid) }),
  },
}
