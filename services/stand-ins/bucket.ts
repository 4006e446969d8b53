import aws4 from 'aws4';
import type { Bucket } from '#team/policy/shared/vault.ts';
import { startStandIn, type Given, type Received, type StandIn } from './stand-in.ts';

/** A bucket at a store like S3, over TLS. It takes only what is signed with its key. */
export interface TestBucket extends StandIn {
  settings: Bucket;
  /** By their whole keys. */
  objects: Map<string, Buffer>;
  /** Fails each upload while it is set. */
  down: boolean;
}

const xml = (code: string, message: string): Buffer =>
  Buffer.from(`<?xml version="1.0"?><Error><Code>${code}</Code><Message>${message}</Message></Error>`);
const refused: Given = { status: 403, bytes: xml('SignatureDoesNotMatch', 'The signature does not match.') };

function isSigned({ headers, method, target }: Received, { region, accessKeyId, secretAccessKey }: Bucket): boolean {
  const { authorization = '', host = '' } = headers;
  const names = /SignedHeaders=([^,]+)/.exec(authorization)?.[1]?.split(';') ?? [];
  const signed = Object.fromEntries(names.map((name) => [name, String(headers[name] ?? '')]));
  const asked = { method, path: target, host, service: 's3', region, headers: signed };
  return aws4.sign(asked, { accessKeyId, secretAccessKey }).headers?.['Authorization'] === authorization;
}

export async function startBucket(more: Partial<Bucket> = {}): Promise<TestBucket> {
  const objects = new Map<string, Buffer>();
  const settings: Bucket = {
    bucket: 'quill-backups',
    region: 'eu-north-1',
    accessKeyId: 'AKIATESTTESTTEST',
    secretAccessKey: 'a secret that only tests know',
    sessionToken: '',
    endpoint: '',
    prefix: 'zovira',
    ...more,
  };
  const bucket = await startStandIn(
    [
      [
        /^PUT \/quill-backups\/(.+)$/,
        ({ bytes, headers }, key) => {
          if (Number(headers['content-length']) !== bytes.length)
            return { status: 411, bytes: xml('MissingContentLength', 'Say how long it is.') };
          objects.set(key, bytes);
          return { headers: { etag: '"made"' } };
        },
      ],
    ],
    (asked) => {
      if (made.down) return { status: 503, bytes: xml('SlowDown', 'Reduce your request rate.') };
      return isSigned(asked, settings) ? undefined : refused;
    },
    { tls: true },
  );
  settings.endpoint = bucket.url;
  const made: TestBucket = Object.assign(bucket, { settings, objects, down: false });
  return made;
}
