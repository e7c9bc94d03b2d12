/** An add-on that a site offers, as the site tells of it. */
export interface RemoteAddon {
  /** The part of the site that brings it. */
  component: string
  addon: string
  /** Where its package lies. */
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

/** The names become those of folders. */
export function hasValidName(addon: RemoteAddon): boolean {
  return [addon.component, addon.addon].every((name) => /^[\w.-]+$/.test(name))
}

/** Sites and add-ons may leave out what the names of the application's own modules begin with. */
export function getModuleName(dependency: string): string {
  const prefix = 'qx.addons.'
  return dependency.includes(prefix) ? dependency : prefix + dependency
}
