import { ask } from '#core/page/ask.ts';
import { counted } from '#core/shared/counted.ts';
import { html } from '#core/page/html.ts';
import { saveWebsite, websiteChanges } from '../../shared/website-routes.ts';
import type { Target, Website } from '../../shared/website.ts';
import { drawNames } from './draw.ts';
import { reloadFrame } from './frame.ts';
import { byId, S } from './state.ts';

const pauseMs = 650;
const turnMs = 400;
const targets = ['firebaseSite', 'project', 'autoPublish'] as const satisfies readonly (keyof Target)[];

let running: Promise<unknown> | undefined;
let changesTimer: ReturnType<typeof setTimeout> | undefined;

function say(words: string): void {
  const line = byId('wsSaved');
  if (line) line.textContent = words;
}

/** After each edit: one save follows the last of a burst. */
export function touch(): void {
  say('· saving…');
  S.dirty = true;
  clearTimeout(S.saveT);
  S.saveT = setTimeout(() => void save().catch(() => {}), pauseMs);
}

/** What the server alone knows; whatever was typed since the copy left stays. */
export function takeOver(site: Website, sent: Website, answered: Website): void {
  const typed = targets.filter((key) => site.publish[key] !== sent.publish[key]);
  const kept = Object.fromEntries(typed.map((key) => [key, site.publish[key]]));
  site.publish = { ...answered.publish, ...kept };
  site.updatedAt = answered.updatedAt ?? '';
  const slugIn = ({ pages }: Website, wanted: string): string | undefined => pages.find(({ id }) => id === wanted)?.slug;
  for (const page of site.pages) if (page.slug === slugIn(sent, page.id)) page.slug = slugIn(answered, page.id) ?? page.slug;
}

async function send(site: Website): Promise<void> {
  S.saving = true;
  S.dirty = false;
  const sent = structuredClone(site);
  const answer = await ask(saveWebsite, { site: sent });
  S.saving = false;
  if (!answer.ok) {
    // The edits are still only here, and go with the next save.
    if (S.site === site) S.dirty = true;
    say(`· not saved: ${answer.error}`);
    throw new Error(answer.error);
  }
  takeOver(site, sent, answer.site);
  if (S.site !== site) return;
  S.postSlugs = Object.fromEntries(answer.site.posts.map(({ id, slug }) => [id, slug]));
  drawNames();
  if (!S.dirty) say('· saved');
  reloadFrame();
  if (site.publish.lastAt) refreshChanges();
}

/** Saves never overlap: one that falls due while another travels looks again a little later. */
export async function save(): Promise<void> {
  clearTimeout(S.saveT);
  if (!S.site) return;
  if (S.saving) S.saveT = setTimeout(() => void save().catch(() => {}), turnMs);
  else await (running = send(S.site));
}

/** Saves at once, after whatever is on its way. Fails with the reason why the copy was not saved. */
export async function saveNow(): Promise<void> {
  clearTimeout(S.saveT);
  while (S.saving) await running?.catch(() => {});
  await save();
}

/** Says how far the live site is behind the one here. */
export function refreshChanges(): void {
  clearTimeout(changesTimer);
  changesTimer = setTimeout(async () => {
    const { site, wiz } = S;
    if (!site?.publish.lastAt || wiz) return;
    const answer = await ask(websiteChanges, { id: site.id });
    const marker = byId('wsChanges');
    if (!marker || S.site !== site || !answer.ok || !answer.published || !answer.known) return;
    const { count } = answer;
    marker.innerHTML = (
      count
        ? html`<span class="ws-behind">· ${counted(count, 'page')} not live yet</span>`
        : html`<span class="ws-current">· up to date</span>`
    ).text;
  }, 1200);
}

for (const leaving of ['blur', 'pagehide'])
  addEventListener(leaving, () => {
    if (S.dirty) void save().catch(() => {});
  });
