/** Module types that the application does not know are shown with the name and icon of this one. */
export const fallbackModuleType = 'external-tool'

const knownTypes = new Set(
  `assign assignment book chat choice data database date external-tool feedback file folder forum
  glossary ims imscp label lesson lti page quiz resource scorm survey url wiki workshop`.split(
    /\s+/,
  ),
)

const typesWithContents = new Set(['book', 'folder', 'imscp', 'page', 'resource', 'url'])

export function toKnownType(moduleType: string): string {
  return knownTypes.has(moduleType) ? moduleType : fallbackModuleType
}

/** Whether the course contents list files or an address for modules of this type. */
export function hasContents(moduleType: string): boolean {
  return typesWithContents.has(moduleType)
}
