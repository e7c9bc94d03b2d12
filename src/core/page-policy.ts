/**
 * The content security policy of the application's page: the second line of defence behind the
 * sanitiser. `blob:` is for remote add-ons and for fflate's workers; only a running script can create
 * such a URL. `frame-ancestors` has no effect in a meta element, so the servers send that.
 */
export function pagePolicy(inlineScriptHashes: string[] = []): string {
  const scripts = ["'self'", 'blob:', ...inlineScriptHashes].join(' ')
  return `script-src ${scripts}; object-src 'none'; base-uri 'none'`
}
