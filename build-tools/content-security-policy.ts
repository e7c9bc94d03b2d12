import { createHash } from 'node:crypto'
import type { Plugin } from 'vite'
import { pagePolicy } from '../src/core/page-policy.ts'

const inlineScript = /<script(?![^>]*\ssrc=)[^>]*>([^]*?)<\/script>/g

/**
 * Puts the content security policy into the start page, with the hashes of the page's own inline
 * scripts. As a meta element it holds on any web server. List it after the plug-ins that add scripts.
 */
export function contentSecurityPolicy(): Plugin {
  return {
    name: 'content-security-policy',
    transformIndexHtml: {
      order: 'post',
      handler(html, { path }) {
        if (path !== '/index.html') return
        const hashes = [...html.matchAll(inlineScript)].map(([, script]) => hashSource(script))
        const attrs = { 'http-equiv': 'Content-Security-Policy', content: pagePolicy(hashes) }
        return [{ tag: 'meta', attrs, injectTo: 'head-prepend' }]
      },
    },
  }
}

function hashSource(script: string): string {
  // The HTML parser normalises line ends before the browser computes the hash.
  const text = script.replaceAll('\r\n', '\n')
  return `'sha256-${createHash('sha256').update(text).digest('base64')}'`
}
