/** A remote add-on, as the site lists it. */
export interface RemoteAddon {
  /** The site's plug-in that provides it. */
  component: string
  addon: string
  /** The URL of its ZIP package. */
  fileurl: string
  /** The SHA-256 of the package, in hexadecimal. */
  filehash: string
  /** Names of other add-ons, of the same site or of the application. */
  dependencies?: string[]
  /** Settles when the add-on is loaded or has failed; false when it cannot be loaded. */
  loadPromise?: Promise<void> | false
}

/** Add-ons whose packages are in place, by `addon`. */
export type RemoteAddons = Map<string, RemoteAddon>

export function getRemoteAddonName({ component, addon }: RemoteAddon): string {
  return `${component}_${addon}`
}

/** The names end up in a path, so they must be safe. */
export function hasValidName(addon: RemoteAddon): boolean {
  return [addon.component, addon.addon].every((name) => /^[\w.-]+$/.test(name))
}

/** Dependencies may omit the prefix of built-in module names. */
export function getModuleName(dependency: string): string {
  const prefix = 'qx.addons.'
  return dependency.includes(prefix) ? dependency : prefix + dependency
}
