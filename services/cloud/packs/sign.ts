// Signs the industry packs of a folder and lists them: `node tools/node.js services/cloud/packs/sign.ts FOLDER KEY.pem`, where
// KEY is an Ed25519 private key. Installs check with its public half, `packSigningKey` of their configuration.
import { createHash, sign } from 'node:crypto';
import { globSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';

export function signPacks(folder: string, key: string): void {
  const files = globSync(join(folder, '*.json')).filter((file) => basename(file) !== 'index.json');
  const listed = files.map((file) => {
    const text = readFileSync(file, 'utf8');
    const { id, version } = JSON.parse(text) as { id: string; version: string };
    writeFileSync(join(folder, `${id}.sig`), sign(null, Buffer.from(text), key).toString('base64'));
    const sha256 = createHash('sha256').update(text).digest('hex');
    return [id, { version, url: `/packs/${id}.json`, sig: `/packs/${id}.sig`, sha256 }] as const;
  });
  writeFileSync(join(folder, 'index.json'), JSON.stringify({ packs: Object.fromEntries(listed) }, null, 2));
}

if (import.meta.main) {
  const [folder, keyFile] = process.argv.slice(2);
  if (!folder || !keyFile) throw new Error('Name the folder of the packs and the file of the key.');
  signPacks(folder, readFileSync(keyFile, 'utf8'));
}
