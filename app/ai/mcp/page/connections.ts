import { ask } from '#core/page/ask.ts';
import { rememberFocus } from '#core/page/focus-again.ts';
import { call, element } from '#core/page/handlers.ts';
import { html, trusted, type Html } from '#core/page/html.ts';
import { button, card, empty, icon, isIcon, pageHead, pill, row, tryAgain } from '#core/page/kit.ts';
import { goTo, showPanel } from '#core/page/panels.ts';
import { _zvAskModal, _zvAskP, showConfirm } from '#core/page/questions.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import {
  connectEntry,
  connectionList,
  importServers,
  preflightEntry,
  removeServer,
  saveServer,
  testServer,
  toggleServer,
} from '../shared/connections.ts';
import type { CatalogCard, Connections, ServerStatus } from '../shared/connections.ts';
import { cdRow } from './claude-desktop.ts';

/** The last answer of the server. */
export let _connState: Connections | undefined;

const origins: Record<string, string> = { catalog: 'From the list', 'claude-desktop': 'From Claude Desktop', manual: 'Added by hand' };
const when = localFormat(undefined, { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' });

function pulseOf({ enabled, running, tools }: Pick<ServerStatus, 'enabled' | 'running' | 'tools'>): string {
  if (!enabled) return 'Switched off';
  return running ? `Running${tools === null ? '' : `, ${counted(tools, 'tool')}`}` : 'Starts when it is needed';
}

function catalogEntry(entry: CatalogCard): Html {
  const { id, name, what, out, param, ready, missingLabel, how, server } = entry;
  const connect = ready
    ? button({ label: server ? 'Connect another' : 'Connect', small: true, kind: 'line', press: call('_connConnect', id, element) })
    : button({ label: 'Check again', small: true, press: call('_connCheck', id, element) });
  return html`<div class="conn-entry" id="conn-${id}">
    ${icon(isIcon(entry.icon) ? entry.icon : 'link')}
    <div class="grow">
      <b>${name}</b>
      <p>${what}</p>
      <p class="muted">${out}</p>
      ${server && html`<p class="${server.lastError ? 'late' : 'muted'}">${[pulseOf(server), server.lastError].filter(Boolean).join(' · ')}</p>`}
      ${!server && !ready && html`<p class="soon">It needs ${missingLabel}. ${how}</p>`}
    </div>
    ${server && pill('Connected', 'green')}${(!server || param) && connect}
  </div>`;
}

function serverRow(server: ServerStatus): Html {
  const { id, name, from, enabled, lastUsed, lastError } = server;
  const facts = [origins[from] ?? from, pulseOf(server), lastUsed && `last used ${when.format(new Date(lastUsed))}`]
    .filter(Boolean)
    .join(' · ');
  return row({
    title: name,
    detail: html`<span class="cut" title="${lastError}">${facts}${lastError && html` · <span class="late">${lastError}</span>`}</span>`,
    actions: html`${button({ label: 'Test', small: true, disabled: !enabled, press: call('_connOp', 'test', id, element) })}
      ${button({ label: 'Remove', small: true, kind: 'quiet', press: call('_connOp', 'remove', id, element) })}
      <input type="checkbox" role="switch" class="switch" aria-label="Use ${name}" ${enabled && 'checked'} onchange="${call('_connOp', 'toggle', id, element)}" />`,
  });
}

function cards({ catalog, servers, claudeDesktopConfig }: Connections): Html {
  const bringIn = button({
    label: 'Import from Claude Desktop',
    small: true,
    press: call('_connImport', element),
    more: { title: claudeDesktopConfig },
  });
  const own = html`${servers.length ? servers.map(serverRow) : empty({ text: 'Nothing is connected yet.' })}
    <details>
      <summary>Advanced</summary>
      <p class="muted">Any program that speaks MCP can be added by its command. It runs on this computer with your rights, so add only what you trust.</p>
      ${button({ label: 'Add a server by hand', small: true, icon: 'plus', press: call('_connAdd') })}
    </details>`;
  return html`<div>
      ${card({ title: 'Let the chat see more', body: catalog.map(catalogEntry) })}
      ${card({ title: 'Your connections', count: servers.length, actions: bringIn, body: own })}
    </div>
    ${card({
      title: 'Use zovira from Claude Desktop',
      body: html`<p>Ask Claude about your book, and let it draft mail, tasks and quotes. A mail that it drafts waits here until you send it.</p>
        <div id="connCdRow" class="row"></div>
        <div id="connCdAllow"></div>`,
    })}`;
}

/** With `isOpened` what stands on the page already stays; after a press it is written anew, also where nothing came of that. */
async function load(isOpened = false): Promise<void> {
  const answer = await ask(connectionList, {});
  const mount = document.getElementById('connMount');
  if (answer.ok) _connState = answer;
  if (!mount) return;
  const failure = empty({
    text: 'Connections are not available right now.',
    action: tryAgain(call('goPanel', 'connections')),
    alert: true,
  });
  const focusAgain = mount.contains(document.activeElement) ? rememberFocus() : undefined;
  if (!isOpened) mount.replaceChildren();
  rewrite(mount, answer.ok ? cards(answer) : failure);
  focusAgain?.(mount);
  await cdRow();
}

export async function openConnections(place: HTMLElement): Promise<void> {
  if (!place.querySelector('#connMount')) place.innerHTML = html`${pageHead({ title: 'Connections' })}<div id="connMount"></div>`.text;
  await load(true);
}

type Control = HTMLButtonElement | HTMLInputElement;
/** Keeps a control from being pressed twice, and shows the page as it is afterwards. */
async function pressing(control: Control | undefined, work: () => Promise<unknown>): Promise<void> {
  if (control) control.disabled = true;
  await work();
  if (control) control.disabled = false;
  await load();
}
const tell = (isGood: boolean, msg: string, title = 'Connections'): unknown =>
  showToast({ kind: isGood ? 'success' : 'error', title, msg });

/** What was typed and refused is offered again. */
export async function _connConnect(id: string, control?: Control, typed?: string): Promise<void> {
  const { name, param } = _connState?.catalog.find((entry) => entry.id === id) ?? {};
  const value = param && (await _zvAskP(param.label, typed ?? param.def));
  if (param && !value?.trim()) return;
  let isRefused = false;
  await pressing(control, async () => {
    const answer = await ask(connectEntry, { op: 'connect', id, params: param && value ? { [param.key]: value } : {} });
    if (answer.ok) tell(true, `Connected. Press Test once${answer.after ? ` — ${answer.after}` : '.'}`, name || 'Connected');
    else tell(false, answer.error || 'could not connect', name || 'Connect');
    isRefused = !answer.ok;
  });
  if (isRefused && value) await _connConnect(id, control, value);
}

export function _connCheck(id: string, control?: Control): Promise<void> {
  return pressing(control, async () => {
    const answer = await ask(preflightEntry, { op: 'preflight', id });
    if (answer.error) tell(false, answer.error);
  });
}

export async function _connOp(op: 'test' | 'remove' | 'toggle', id: string, control?: Control): Promise<void> {
  if (op === 'remove' && !(await showConfirm('Remove this connection from zovira? (Nothing else is touched.)', [], 'Remove'))) return;
  // A first start may download the server, or have the user sign in.
  if (op === 'test' && control) control.textContent = 'Testing…';
  await pressing(control, async () => {
    const answer = await (op === 'test'
      ? ask(testServer, { op, id })
      : op === 'remove'
        ? ask(removeServer, { op, id })
        : ask(toggleServer, { op, id, enabled: control && Reflect.get(control, 'checked') }));
    if (!answer.ok) return tell(false, answer.error || 'failed');
    if (!('tools' in answer)) return;
    const names = answer.tools.map(({ name }) => name);
    return tell(
      true,
      `${counted(names.length, 'tool')}${names.length ? `: ${names.slice(0, 6).join(', ')}` : ''}${names.length > 6 ? '…' : ''}`,
      answer.name,
    );
  });
}

export function _connImport(control?: Control): Promise<void> {
  return pressing(control, async () => {
    const answer = await ask(importServers, { op: 'import_claude' });
    if (answer.ok) tell(true, answer.added.length ? `Added ${answer.added.join(', ')}` : 'Nothing new to add');
    else tell(false, answer.error || 'could not read Claude Desktop’s config');
  });
}

const questions = [
  { key: 'name', label: 'Name', hint: 'Name for this server (e.g. Google Calendar)', required: true },
  { key: 'command', label: 'Command', hint: 'Command (full path is safest, e.g. /opt/homebrew/bin/npx)', required: true },
  { key: 'args', label: 'Arguments', hint: 'Arguments, space-separated' },
  { key: 'env', label: 'Environment', hint: 'Environment as KEY=VALUE per line (optional)', textarea: true },
];

export async function _connAdd(): Promise<void> {
  // What a refused save held is offered again.
  for (let typed: Record<string, string> | null = {}; ;) {
    const before: Record<string, string> = typed;
    const fields = questions.map((question) => ({ ...question, value: before[question.key] }));
    typed = await _zvAskModal('Add a server by hand', fields, { ok: 'Add' });
    const { name = '', command = '', args = '', env = '' } = typed ?? {};
    if (!typed || !name.trim() || !command.trim()) return;
    const variables = [...env.matchAll(/^[ \t]*([A-Za-z_]\w*)[ \t]*=[ \t]*(.*)$/gm)].map(([, key, value]) => [key, value]);
    // Many paste the whole line, "npx -y notes", as its maker gives it. Only a path may hold a blank.
    const [, program = command.trim(), more = ''] = /^([\w.-]+)\s+(.+)$/.exec(command.trim()) ?? [];
    const server = {
      name: name.trim(),
      command: program,
      // A folder's name may hold a blank: such an argument stands in quotes.
      args: [...`${more} ${args}`.matchAll(/"([^"]*)"|\S+/g)].map(([written, quoted]) => quoted ?? written),
      env: Object.fromEntries(variables),
    };
    const answer = await ask(saveServer, { op: 'save', server });
    tell(answer.ok, answer.ok ? `Added ${server.name} — press Test` : answer.error || 'could not save');
    if (answer.ok) return load();
  }
}

const buttonNames = new Map([
  ['apple', 'Connect Apple apps'],
  ['browser', 'Connect a web browser'],
  ['hosted', 'Connect a service'],
]);

/** A chat reply with Connect buttons in the place of its markers. */
export function marker(reply: Html): Html {
  // Within a tag, a marker is the value of an attribute and stays one.
  const marked = reply.text.replace(/<[^>]*>|\[\[connect:([a-z0-9_-]+)\]\]/g, (whole, id?: string) => {
    if (!id) return whole;
    return html`<span class="conn-offer">${button({ label: buttonNames.get(id) ?? 'Connect', kind: 'primary', small: true, press: call('_connGo', id) })}</span>`
      .text;
  });
  return trusted(marked);
}

/** Leads to an entry of the list, which says what would leave the computer; connecting it is one more press. */
export async function _connGo(id: string): Promise<void> {
  goTo('connections');
  await showPanel('connections');
  const entry = document.getElementById(`conn-${id}`);
  entry?.scrollIntoView({ block: 'nearest' });
  entry?.querySelector('button')?.focus();
}
