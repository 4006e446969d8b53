import { ask } from '#core/page/ask.ts';
import { drawInto } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, iconButton, pill, row } from '#core/page/kit.ts';
import { shortCount } from '#core/shared/counted.ts';
import { addUsageUser, liveUsage, removeUsageUser, usageReport, usageUsers } from '../shared/api-usage.ts';
import type { UsageUser } from '../shared/config.ts';

const failure = (words: string): Html => html`<span class="late" role="alert">${words}</span>`;

export function _fmtTokens(count = 0): string {
  return shortCount(count);
}

const fetchButton = (index: number): Html => button({ label: 'Fetch usage', small: true, press: call('_fetchUserLiveUsage', index) });

function userRow({ name, openaiKey, anthropicKey, googleKey }: UsageUser, index: number): Html {
  const keys = html`${openaiKey && pill('OpenAI', 'green')} ${anthropicKey && pill('Anthropic', 'amber')} ${googleKey && pill('Google')}`;
  const remove = iconButton({ label: 'Remove', icon: 'close', small: true, press: call('_apiUsageRemoveUser', index, name) });
  const mark = html`<span class="face">${name.slice(0, 2).toUpperCase() || '?'}</span>`;
  return html`${row({ title: name, mark, detail: html`<span>${keys}</span>`, figure: html`<span id="usage-${name}"></span>`, actions: remove })}
    <p id="liveUsage_${index}" class="hint">${fetchButton(index)}</p>`;
}

export async function _apiUsageLoadUsers(): Promise<void> {
  const answer = await ask(usageUsers, {});
  if (!answer.ok) return drawInto('apiUsersTable', failure(answer.error));
  const none = empty({ text: 'No users configured. Click "+ Add User" to add yourself and teammates.' });
  drawInto('apiUsersTable', answer.users.length ? html`${answer.users.map(userRow)}` : none);
  await loadApiUsage();
}

export async function _fetchUserLiveUsage(index: number): Promise<void> {
  const cell = `liveUsage_${index}`;
  drawInto(cell, html`Fetching…`);
  const answer = await ask(liveUsage, { index });
  if (!answer.ok) return drawInto(cell, html`${failure(answer.error || 'Error')} ${fetchButton(index)}`);
  const { openai, anthropic } = answer;
  const ofOpenai =
    openai &&
    html`<b>OpenAI</b> ${openai.requests} req · ${_fmtTokens(openai.inputTokens)} in · ${_fmtTokens(openai.outputTokens)} out · <b>~$${openai.estimatedCost.toFixed(2)}</b><br />`;
  drawInto(
    cell,
    openai || anthropic
      ? html`${ofOpenai}${anthropic && html`<b>Anthropic</b> ${anthropic.requests} req (audit log)`}`
      : html`No usage data found`,
  );
}

async function change(asked: Promise<{ ok: true } | { ok: false; error: string }>): Promise<void> {
  const answer = await asked;
  if (!answer.ok) on.showToast({ kind: 'error', title: 'That was not saved', msg: answer.error });
  await _apiUsageLoadUsers();
}

export async function _apiUsageAddUser(): Promise<void> {
  const secret = { password: true, hint: 'Leave blank to skip' };
  const fields = [
    { key: 'name', label: 'User name', placeholder: 'Dana', required: true },
    { key: 'openaiKey', label: 'OpenAI API key', placeholder: 'sk-…', ...secret },
    { key: 'anthropicKey', label: 'Anthropic API key', placeholder: 'sk-ant-…', ...secret },
    { key: 'googleKey', label: 'Google / PSI API key', ...secret },
  ];
  const given = await on._zvAskFormP('Add a user', fields, { ok: 'Add user' });
  const name = given?.['name']?.trim();
  if (name) await change(ask(addUsageUser, { ...given, name }));
}

export function _apiUsageRemoveUser(index: number, name: string): Promise<void> {
  return change(ask(removeUsageUser, { index, name }));
}

export function renderApiUsage({ lines }: { lines: string[] }): void {
  for (const line of lines) {
    const [, name, count] = /^(.+?)\s+([\d,]+)\s+requests/i.exec(line) ?? [];
    if (name) drawInto(`usage-${name}`, html`${count} req`);
  }
  const summary = lines
    .filter((line) => /Last 30d|Today\s*:|This run/i.test(line))
    .map((line) => line.replace(/←\s*(?:you|Google Cloud)/g, '').trim());
  if (summary.length) drawInto('usageSummary', html`${summary.map((line) => html`<p>${line}</p>`)}`);
}

export async function loadApiUsage(): Promise<void> {
  drawInto('apiUsageList', html`Loading...`);
  const answer = await ask(usageReport, {});
  drawInto('apiUsageList', answer.ok ? html`Calls that this computer made, by its audit log:` : failure('Error'));
  if (answer.ok) renderApiUsage(answer);
}
