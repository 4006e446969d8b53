import { html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { bridge } from '#core/page/shell-bridge.ts';
import type { Wiped } from '../../shared/leaving.ts';
import '../policy.css';

const id = 'ldErased';

/** Empties what the window itself keeps; what can't be emptied holds up nothing. */
async function emptyWindow(): Promise<void> {
  // The page behind the notice still runs, and would write down anew what it holds.
  Storage.prototype.setItem = () => undefined;
  const steps: (() => unknown)[] = [
    () => localStorage.clear(),
    () => sessionStorage.clear(),
    async () => Promise.all((await caches.keys()).map((name) => caches.delete(name))),
    async () => (await indexedDB.databases()).forEach(({ name }) => name && indexedDB.deleteDatabase(name)),
  ];
  for (const step of steps) {
    try {
      await step();
    } catch {
      continue;
    }
  }
}

function quit(): void {
  void bridge.zvQuitApp?.();
  close();
}

/** Covers the window for good: nothing behind it has any data left. */
export function showErased({ why, by, org, rows, files }: Wiped): void {
  if (document.getElementById(id)) return;
  const who = by ? `${by}${org && ` at ${org}`}` : org || 'Your organization';
  const [what, then] =
    why === 'offboard'
      ? [
          'deactivated this seat',
          'If this is a mistake, ask your admin for a new invite. A backup of this computer is in your organization’s storage.',
        ]
      : [
          'marked this computer lost',
          'If this is your computer and it turned up, ask your admin for a new invite. Your book comes back from the team.',
        ];
  const content = html`<div class="policy-card">
    <p class="policy-label">This computer was removed</p>
    <h1>zovira erased everything it kept here.</h1>
    <p>${who} ${what}. Its records, documents, mail sign-ins and settings are gone: ${rows.toLocaleString()} records and ${files.toLocaleString()} files and folders.</p>
    <p>${then}</p>
    <div>${button({ label: 'Quit zovira', kind: 'primary', more: { 'data-quit': '' } })}</div>
  </div>`;
  const made = Object.assign(document.createElement('dialog'), {
    id,
    className: 'policy-gate',
    ariaLabel: 'This computer was removed',
    innerHTML: content.text,
  });
  made.addEventListener('cancel', (press) => press.preventDefault());
  // A second Escape closes a dialog whatever the page says.
  made.addEventListener('close', () => made.showModal());
  made.querySelector('[data-quit]')?.addEventListener('click', quit);
  document.body.append(made);
  made.showModal();
  void emptyWindow();
}
