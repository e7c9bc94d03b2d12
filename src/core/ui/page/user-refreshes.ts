import { inject, provide, ref, type InjectionKey, type Ref } from 'vue'

const key: InjectionKey<Ref<number>> = Symbol('user refreshes')

/**
 * Counts how often the user has refreshed a page. Parts of a page that its `refresh` does not cover, such as
 * the files of its texts, watch this count.
 */
export function provideUserRefreshes(): Ref<number> {
  const refreshes = ref(0)
  provide(key, refreshes)
  return refreshes
}

/** The refreshes of the enclosing page; outside of a page the count stays 0. */
export function useUserRefreshes(): Ref<number> {
  return inject(key, () => ref(0), true)
}
