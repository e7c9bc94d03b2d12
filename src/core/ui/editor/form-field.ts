import { onMounted, onScopeDispose, ref, shallowRef, useId, type Ref } from 'vue'

/* What native form controls do by themselves, for an editable element. */

/** The id of the `<label for>` of a field, for aria-labelledby. A click on it calls `focus`. */
export function useLabel(fieldId: string | undefined, focus: () => void): Ref<string | undefined> {
  const labelId = ref<string>()
  const ownId = useId()
  onMounted(() => {
    const label = fieldId && document.querySelector(`label[for="${CSS.escape(fieldId)}"]`)
    if (!label) return
    labelId.value = label.id ||= `qx-editor-label-${ownId}`
    label.addEventListener('click', focus)
    onScopeDispose(() => label.removeEventListener('click', focus))
  })
  return labelId
}

/** The ARIA attributes that `v-qx-input-errors` maintains on a native field. */
export function useValidationState(field: Element): Ref<Record<string, string | null>> {
  const attributeFilter = ['aria-describedby', 'aria-invalid']
  const read = () =>
    Object.fromEntries(attributeFilter.map((name) => [name, field.getAttribute(name)]))
  const state = shallowRef(read())
  const observer = new MutationObserver(() => (state.value = read()))
  observer.observe(field, { attributeFilter })
  onScopeDispose(() => observer.disconnect())
  return state
}

/**
 * Keeps Enter in a one-line field from submitting the form that the editor is in: the long text may not
 * be written yet.
 */
export function usePlainEnter(field: Readonly<Ref<HTMLTextAreaElement | null>>) {
  onMounted(() => {
    const form = field.value?.form
    const ignoreEnter = (event: KeyboardEvent) => {
      const { target, key } = event
      if (key === 'Enter' && target instanceof HTMLInputElement && target.form === form) {
        event.preventDefault()
      }
    }
    form?.addEventListener('keydown', ignoreEnter)
    onScopeDispose(() => form?.removeEventListener('keydown', ignoreEnter))
  })
}
