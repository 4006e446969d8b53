import { z } from 'zod';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { route, type Refused } from '#core/shared/route.ts';
import {
  vaultImportKey,
  vaultMembers,
  vaultOpenBackup,
  vaultRun,
  vaultSettings,
  vaultSetupBegin,
  vaultSetupConfirm,
  vaultStatus,
} from '../../shared/vault.ts';
import type { Vault } from './vault.ts';

export const _vault: Service<Vault> = service('the keeper of the organization’s backups');

const told = <Answer extends { ok: true }>(answered: Answer | Refused, status: number = 409): Answer | Reply =>
  answered.ok ? answered : refuse(status, answered.error);

const text = z.string().max(4000).optional();
const bucket = z
  .object({
    bucket: text,
    region: text,
    accessKeyId: text,
    secretAccessKey: text,
    sessionToken: text,
    endpoint: text,
    prefix: text,
  })
  .optional();
const rules = {
  s3: bucket,
  required: z.boolean().optional(),
  everyHours: z.number().optional(),
  localBackups: z.enum(['allow', 'block']).optional(),
};
const posted = [vaultSetupBegin, vaultSetupConfirm, vaultSettings, vaultImportKey, vaultRun, vaultOpenBackup];

/** The other paths under `/api/vault/` belong to the Documents folder. */
export const VAULT_PATHS: readonly string[] = [vaultStatus, vaultMembers, ...posted].map(({ path }) => path);

export const vaultRoutes: Answered[] = [
  ...posted.map(({ path }) => answer(route<object, never>('GET', path), {}, () => refuse(405, 'POST'))),
  answer(vaultStatus, {}, (_, app) => app.use(_vault).status()),
  answer(vaultSetupBegin, {}, (_, app) => told(app.use(_vault).setupBegin())),
  answer(vaultSetupConfirm, { ...rules, typed: z.string(), understood: z.boolean(), rekey: z.boolean().optional() }, async (sent, app) =>
    told(await app.use(_vault).setupConfirm(sent)),
  ),
  answer(vaultSettings, rules, async (sent, app) => told(await app.use(_vault).settings(sent))),
  answer(vaultImportKey, { code: z.string() }, async ({ code }, app) => told(await app.use(_vault).importKey(code))),
  answer(vaultRun, {}, async (_, app) => told(await app.use(_vault).run('asked for'))),
  answer(vaultMembers, {}, async (_, app) => told(await app.use(_vault).members(), 403)),
  answer(vaultOpenBackup, { path: z.string() }, async ({ path }, app) => told(await app.use(_vault).open(path))),
];
