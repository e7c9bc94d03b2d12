import { onMounted, onScopeDispose, ref, shallowRef, useId, type Ref } from 'vue'

/* What a native control gets for free, for an editable element. */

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
