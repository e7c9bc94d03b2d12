import { useServices } from '@/kernel/vue'
import { useDraft } from '@/core/components/course/activity/use-draft'

export type PostDraft = ReturnType<typeof usePostDraft>

/** The subject, message and attachments of a discussion or a reply. */
export function usePostDraft() {
  const { $qxUtil: util } = useServices()
  const draft = useDraft({ subject: '', text: '' })

  /** What to post; nothing when a field is empty, which the user is told. */
  async function read() {
    const { subject, text, files } = draft.values
    const missing = subject.trim() ? !text.trim() && 'erroremptymessage' : 'erroremptysubject'
    if (missing) return void util.showErrorModal(`qxa.mod_forum.${missing}`, true)
    return { subject, message: await draft.html('text'), files: [...files] }
  }

  return { ...draft, read }
}
