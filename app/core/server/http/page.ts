import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { extname, join, sep } from 'node:path';
import { service, type Service } from '../feature.ts';
import { Reply } from '../reply.ts';
import { plainPage } from './plain-page.ts';

/** The built page's file at a path; nothing where there is none. */
export type Page = (path: string) => Reply | undefined;
export const builtPage: Service<Page> = service('the built page');

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.webmanifest': 'application/manifest+json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
};

/**
 * Reads the whole build once: a new one takes effect at the next start. `/name` stands for `name.html`. Nothing is
 * compressed, since on one computer unpacking takes longer than the few bytes more.
 */
export function readPage(folder: string, log: (line: string) => void, opened: () => Openings = () => ({})): Page {
  const files = new Map<string, Reply>();
  try {
    for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
      if (!entry.isFile()) continue;
      const file = join(entry.parentPath, entry.name);
      const path = file.slice(folder.length).replaceAll(sep, '/');
      files.set(path.replace(/(?:\/index)?\.html$/, '') || '/', fileReply(path, readFileSync(file)));
    }
  } catch (error) {
    log(`[server] the page is not built, run "npm run build": ${error instanceof Error ? error.message : error}`);
  }
  if (!files.has('/')) files.set('/', plainPage(503, 'zovira is not built yet', 'Run npm run build, then start it again.'));
  return (path) => {
    const file = files.get(path);
    return file?.headers['content-security-policy'] ? allowing(file, opened()) : file;
  };
}

/** What the configuration lets into the page beside the app itself: addresses, by the directive of its policy. */
export type Openings = { readonly [directive: string]: readonly string[] };

function allowing(file: Reply, openings: Openings): Reply {
  let policy = file.headers['content-security-policy']!;
  for (const [directive, addresses] of Object.entries(openings)) {
    const origins = addresses.map((address) => URL.parse(address)?.origin ?? '').filter((origin) => /^https?:\/\/[\w.*:-]+$/.test(origin));
    if (!origins.length) continue;
    const wider = `${directive} ${origins.join(' ')}`;
    policy = policy.includes(`${directive} `) ? policy.replace(directive, wider) : `${policy}; ${wider} 'self'`;
  }
  return new Reply(file.status, { ...file.headers, 'content-security-policy': policy }, file.body);
}

function fileReply(path: string, body: Buffer): Reply {
  const type = types[extname(path)] ?? 'application/octet-stream';
  const headers: Record<string, string> = { 'content-type': type, 'x-content-type-options': 'nosniff' };
  // The build puts a hash of the content into the names under assets/.
  headers['cache-control'] = path.startsWith('/assets/') ? 'public, max-age=31536000, immutable' : 'no-cache';
  if (path.endsWith('.html')) headers['content-security-policy'] = policyOf(body.toString());
  return new Reply(200, headers, body);
}

/** Scripts come from the build alone. Handlers stand in attributes, and themes set styles of their own. */
function policyOf(html: string): string {
  const inline = [...html.matchAll(/<script>([^]*?)<\/script>/g)].map(
    ([, code = '']) => ` 'sha256-${createHash('sha256').update(code).digest('base64')}'`,
  );
  return [
    "default-src 'self'",
    `script-src 'self'${inline.join('')}`,
    "script-src-attr 'unsafe-inline'",
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob: https: http:",
    "media-src 'self' data: blob:",
    "font-src 'self' data:",
    "frame-src 'self' data: blob: https:",
    "worker-src 'self' blob:",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'self'",
    "frame-ancestors 'self'",
  ].join('; ');
}
