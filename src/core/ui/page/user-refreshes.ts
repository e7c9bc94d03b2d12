import { inject, provide, ref, type InjectionKey, type Ref } from 'vue'

const key: InjectionKey<Ref<number>> = Symbol('user refreshes')

/**
 * Counts how often the user has refreshed a page. What a page shows beside its own data, such as the files
 * of its texts, is not part of `refresh` and watches this.
 */
export function provideUserRefreshes(): Ref<number> {
  const refreshes = ref(0)
  provide(key, refreshes)
  return refreshes
}

/** Those of the enclosing page; it stays 0 elsewhere. */
export function useUserRefreshes(): Ref<number> {
  return inject(key, () => ref(0), true)
}
