// What the settings and the setup of an organization both show of its backups. Each names its fields by a prefix of its own,
// for both may stand on the page at once.
import { copyText } from '#core/page/copy-text.ts';
import { isTicked, typed } from '#core/page/form-lines.ts';
import { call, expose, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field } from '#core/page/kit.ts';
import type { Bucket, NewRecoveryKey, VaultRules, VaultStatus } from '../../shared/vault.ts';
import '../sso.css';
import './vault.css';

export type RecoveryKey = Omit<NewRecoveryKey, 'ok'>;

/** Letters and digits alone, as they stand on screen. */
export const cleaned = (text: string): string => text.toUpperCase().replace(/[^A-Z0-9]/g, '');
export const lastGroupOf = ({ recoveryKey }: RecoveryKey): string => recoveryKey.split('-').at(-1) ?? '';

/** What a print or a copy takes, while a key is on screen. */
let shown: RecoveryKey | undefined;
export function forgetKey(): void {
  shown = undefined;
}

export function keyHtml(key: RecoveryKey, prefix: string, typedGroup: string = ''): Html {
  shown = key;
  return html`<div class="policy-form"><p class="soon">${key.must}</p>
    <p class="vault-key num" role="group" aria-label="Recovery key">${key.recoveryKey.split('-').map((group) => html`<span>${group}</span> `)}</p>
    <p class="hint">Key check: <span class="num">${key.fingerprint}</span></p>
    <div class="acts">
      ${button({ label: 'Print', icon: 'print', kind: 'line', press: call('_zvVaultPrint') })}
      ${button({ label: 'Copy', icon: 'copy', kind: 'line', press: call('_zvVaultCopy') })}
    </div>
    ${field({ label: 'Last group', value: typedGroup, hint: 'Type it from what you saved, not from the screen.', more: { id: `${prefix}Typed`, class: 'num', spellcheck: 'false', maxlength: 12 } })}
    ${checkbox({ label: 'I have saved the recovery key', more: { id: `${prefix}Understood` } })}</div>`;
}

const page = ({
  recoveryKey,
  fingerprint,
  must,
}: RecoveryKey): Html => html`<style>body{font:15px/1.5 system-ui,sans-serif;margin:40px;color:#111}.key{border:1.5px solid #111;padding:16px;font:700 19px/1.7 ui-monospace,monospace}</style>
  <h1>zovira — organization recovery key</h1>
  <p>${must}</p>
  <p class="key">${recoveryKey}</p>
  <p>Key check: ${fingerprint} · printed ${new Date().toLocaleString()}</p>`;

function _zvVaultPrint(): void {
  try {
    const opened = shown && window.open('', 'zvVaultPrint', 'width=640,height=520');
    if (!opened || !shown) return;
    opened.document.title = 'zovira organization recovery key';
    opened.document.body.innerHTML = page(shown).text;
    opened.print();
  } catch {
    // The key stays on screen, to be copied.
  }
}
async function _zvVaultCopy(): Promise<void> {
  const copied = shown && (await copyText(shown.recoveryKey));
  if (copied) on.showToast({ kind: 'success', title: 'Recovery key copied', msg: 'Paste it into your company’s password manager.' });
  else on.showToast({ kind: 'error', title: 'Could not copy the key' });
}

const bucketFields: readonly [key: keyof Bucket, label: string, placeholder?: string, type?: string][] = [
  ['bucket', 'Bucket'],
  ['region', 'Region', 'us-east-1'],
  ['accessKeyId', 'Access key ID'],
  ['secretAccessKey', 'Secret key', '', 'password'],
  ['prefix', 'Folder', 'Optional'],
  ['endpoint', 'Store address', 'Only for a store other than AWS S3'],
  ['sessionToken', 'Session token', 'Only for temporary keys', 'password'],
];
export function bucketHtml(prefix: string, kept: Partial<Bucket> = {}): Html {
  return html`<p>zovira writes a small test file to the bucket before anything is turned on. The key needs nothing but the right to write there.</p>
    ${bucketFields.map(([key, label, placeholder, type = 'text']) =>
      field({
        label,
        type,
        value: kept[key],
        more: { id: `${prefix}-${key}`, placeholder, spellcheck: 'false', ...(type === 'password' && { autocomplete: 'new-password' }) },
      }),
    )}`;
}
export const bucketOf = (prefix: string): Partial<Bucket> =>
  Object.fromEntries(bucketFields.map(([key]) => [key, typed(`${prefix}-${key}`)]));

export function rulesHtml(prefix: string, { required, everyHours, localBackups }: VaultRules): Html {
  return html`<div class="policy-form">${checkbox({ label: 'Members’ computers must be backed up', checked: required, more: { id: `${prefix}Req` } })}
    ${checkbox({ label: 'No backups on members’ own disks', checked: localBackups === 'block', more: { id: `${prefix}Block` } })}
    ${field({ label: 'Every … hours', type: 'number', value: everyHours, more: { id: `${prefix}Hours`, min: 1, max: 168 } })}</div>`;
}
/** The rules as they stand; those that are usual where there are none yet. */
export function rulesIn(status: VaultStatus | undefined): VaultRules {
  if (!status?.configured) return { required: true, everyHours: 24, localBackups: 'allow' };
  const { required, everyHours, localBlocked } = status;
  return { required, everyHours, localBackups: localBlocked ? 'block' : 'allow' };
}
export const rulesOf = (prefix: string): VaultRules => ({
  required: isTicked(`${prefix}Req`),
  everyHours: Number.parseInt(typed(`${prefix}Hours`), 10) || 24,
  localBackups: isTicked(`${prefix}Block`) ? 'block' : 'allow',
});

interface Own {
  _zvVaultPrint: typeof _zvVaultPrint;
  _zvVaultCopy: typeof _zvVaultCopy;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose({ _zvVaultPrint, _zvVaultCopy } satisfies Own);
