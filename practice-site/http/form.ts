export interface Fields {
  [name: string]: string | Fields
}

/** Decodes a form post; `options[0][name]=x` becomes nested objects. */
export function decodeForm(body: string): Fields {
  const fields = emptyFields()
  for (const [name, value] of new URLSearchParams(body)) put(fields, splitName(name), value)
  return fields
}

/** No prototype, because field names are untrusted (prototype pollution). */
function emptyFields(): Fields {
  return Object.create(null)
}

function splitName(name: string): string[] {
  const [first, ...inner] = name.split('[')
  return [first, ...inner.map((key) => key.replace(/\]$/, ''))]
}

function put(fields: Fields, [key, ...inner]: string[], value: string) {
  if (!inner.length) {
    fields[key] = value
    return
  }
  const known = fields[key]
  const nested = typeof known === 'object' ? known : emptyFields()
  fields[key] = nested
  // "ids[]=7" adds to the end.
  put(nested, inner[0] ? inner : [String(Object.keys(nested).length), ...inner.slice(1)], value)
}
