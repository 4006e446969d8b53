import { createHash, generateKeyPairSync } from 'node:crypto';
import { gunzipSync } from 'node:zlib';
import { jwtVerify } from 'jose';
import { startStandIn, type Given, type StandIn } from './stand-in.ts';

export interface Hosting extends StandIn {
  /** The key file of its one service account, as Google would hand it out. */
  keyFile: string;
  /** Answers in the place of the service, for what it refuses. */
  refuse?: (request: string) => Given | undefined;
  /** The tokens that it gave, of which the last is good. */
  tokens: string[];
}

interface Version {
  files: Record<string, string>;
  isFinal: boolean;
}
const types: Record<string, string> = {
  html: 'text/html; charset=utf-8',
  css: 'text/css',
  js: 'text/javascript',
  xml: 'application/xml',
  txt: 'text/plain',
  svg: 'image/svg+xml',
  png: 'image/png',
  jpg: 'image/jpeg',
  webp: 'image/webp',
};

/** Firebase Hosting with one site. Its url stands in the place of `firebaseHostingUrl`, and under `/live` it serves what was released. */
export async function startHosting(site: string): Promise<Hosting> {
  const { privateKey, publicKey } = generateKeyPairSync('rsa', { modulusLength: 2048 });
  const email = `publisher@${site}.iam.gserviceaccount.com`;
  const versions = new Map<string, Version>();
  const stored = new Map<string, Buffer>();
  const releases: { name: string; version: string; releaseTime: string; message: string; releaseUser: { email: string } }[] = [];
  const tokens: string[] = [];

  const signIn = async (form: URLSearchParams): Promise<Given> => {
    try {
      const { payload } = await jwtVerify(form.get('assertion') ?? '', publicKey, {
        algorithms: ['RS256'],
        issuer: email,
        audience: `${hosting.url}/token`,
        // The assertion is judged by the clock of whoever signed it: tests move theirs.
        currentDate: new Date(claimed(form.get('assertion') ?? '') * 1000),
      });
      if (!String(payload['scope']).endsWith('/firebase.hosting')) throw new Error('Wrong scope');
      tokens.push(`hosting-${tokens.length + 1}`);
      return { json: { access_token: tokens.at(-1), expires_in: 3600 } };
    } catch (error) {
      return { status: 400, json: { error: 'invalid_grant', error_description: (error as Error).message } };
    }
  };
  const bad = (message: string): Given => ({ status: 400, json: { error: { message } } });

  const own = new RegExp(`^sites/${site}(/|$)`);
  const standIn = await startStandIn([
    [/^POST \/token$/, ({ body }) => signIn(new URLSearchParams(body))],
    [
      /^GET \/live(\/.*)$/,
      (_asked, path) => {
        const files = versions.get(releases.at(-1)?.version ?? '')?.files ?? {};
        const found = [path, `${path.replace(/\/$/, '')}/index.html`].find((name) => files[name]);
        const hash = files[found ?? '/404.html'];
        const type = types[(found ?? 'html').split('.').at(-1) ?? ''] ?? 'application/octet-stream';
        return hash
          ? { status: found ? 200 : 404, bytes: gunzipSync(stored.get(hash) as Buffer), headers: { 'content-type': type } }
          : undefined;
      },
    ],
    [
      /^\w+ \/(.+)$/,
      (asked, path) => {
        const refused = hosting.refuse?.(`${asked.method} /${path}`);
        if (refused) return refused;
        if (asked.token !== tokens.at(-1)) return { status: 401, json: { error: { message: 'Invalid credentials' } } };
        const json = (): Record<string, never> => JSON.parse(asked.body) as Record<string, never>;

        if (path.startsWith('upload/')) {
          const hash = path.slice('upload/'.length);
          if (createHash('sha256').update(asked.bytes).digest('hex') !== hash) return bad('The hash is not that of the file');
          stored.set(hash, asked.bytes);
          return {};
        }
        if (!own.test(path)) return undefined;
        const [name = '', verb] = path.split(':');
        const version = versions.get(name);
        if (asked.method === 'POST' && name === `sites/${site}/versions`) {
          const made = `${name}/v${versions.size + 1}`;
          versions.set(made, { files: {}, isFinal: false });
          return { json: { name: made, status: 'CREATED' } };
        }
        if (verb === 'populateFiles' && version) {
          const named: Version['files'] = json()['files'] ?? {};
          if (Object.keys(named).length > 1000) return bad('At most 1000 files can be added in one request');
          Object.assign(version.files, named);
          const needed = [...new Set(Object.values(named))].filter((hash) => !stored.has(hash));
          return { json: { uploadRequiredHashes: needed, uploadUrl: `${hosting.url}/upload` } };
        }
        if (asked.method === 'PATCH' && version) {
          if (Object.values(version.files).some((hash) => !stored.has(hash))) return bad('Files are missing');
          version.isFinal = json()['status'] === 'FINALIZED';
          return { json: { name } };
        }
        if (name !== `sites/${site}/releases`) return undefined;
        if (asked.method === 'GET') return { json: { releases: releases.slice(-1) } };
        const versionName = asked.query.get('versionName') ?? '';
        if (!versions.get(versionName)?.isFinal) return bad('The version is not finalized');
        const release = {
          name: `${name}/r${releases.length + 1}`,
          version: versionName,
          releaseTime: new Date().toISOString(),
          message: json()['message'] ?? '',
          releaseUser: { email },
        };
        releases.push(release);
        return { json: release };
      },
    ],
  ]);
  const keyFile = JSON.stringify({
    type: 'service_account',
    project_id: site,
    private_key_id: 'key-1',
    private_key: privateKey.export({ type: 'pkcs8', format: 'pem' }),
    client_email: email,
    token_uri: `${standIn.url}/token`,
  });
  const hosting: Hosting = Object.assign(standIn, { keyFile, tokens });
  return hosting;
}

const claimed = (assertion: string): number =>
  (JSON.parse(Buffer.from(assertion.split('.')[1] ?? '', 'base64url').toString()) as { iat: number }).iat;
