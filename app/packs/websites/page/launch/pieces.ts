import { call, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { field, icon, toggle } from '#core/page/kit.ts';
import { checked } from '#core/page/handlers.ts';
import { leftOut } from '../builder/publish-tab.ts';
import { S } from '../builder/state.ts';
import { freeUrl, hostOf, liveUrl, type Walk } from './walk.ts';

export const kit = (): typeof on._zvsWizKit => on._zvsWizKit;
/** The kit draws an icon with what it is handed. */
export const context: { ico: typeof icon } = { ico: icon };

/** An address that opens outside the app. */
export const away = (address: string, words: string | Html): Html => html`<a href="${address}" target="_blank" rel="noopener">${words}</a>`;

/** A line with a tick, an exclamation mark, or a dash where there is no verdict. */
export function mark(ok: boolean | null, words: string | Html): Html {
  const [tone, sign] = ok === false ? ['late', '!'] : ok === null ? ['muted', '–'] : ['ok', '✓'];
  return html`<p class="ws-mark"><i class="${tone}">${sign}</i><span>${words}</span></p>`;
}

/** One field that is kept as it is typed. */
export function typedField(options: {
  label: string;
  key: string;
  value: string;
  help?: string;
  placeholder?: string;
  type?: string;
}): Html {
  const { label, key, help, placeholder, type = 'text' } = options;
  return field({
    label,
    type,
    value: options.value,
    over: true,
    hint: help,
    input: call('_wsWzSet', key, value),
    more: { placeholder },
  });
}

export function keepRow(): Html {
  return kit().card(
    context,
    html`${toggle({ label: 'Keep it up to date', checked: S.site?.publish.autoPublish === true, change: call('_wsWzSet', 'autoPublish', checked) })}
      ${kit().help('When practices, races, events or listings change in zovira, the live site follows within 15 minutes while zovira is open. Your own edits to the site go live when you publish them.')}`,
  );
}

interface Line {
  ok: boolean | null;
  text: string | Html;
}

/** What publishing brought about, line by line. */
export function liveParts({ result, freeCheck, domainCheck }: Walk): Line[] {
  if (!result?.ok) return [];
  const { uploaded, total, url, missing } = result;
  const shows = (address: string): Html => html`${away(address, hostOf(address))} shows your site.`;
  const lines: Line[] = [
    { ok: true, text: `Published: ${uploaded} of ${total} files uploaded${uploaded ? '' : ' (nothing had changed)'}.` },
  ];
  const words = (freeCheck && 'words' in freeCheck && freeCheck.words) || 'Firebase takes a moment.';
  lines.push(
    freeCheck?.ok
      ? { ok: true, text: shows(freeCheck.url) }
      : { ok: null, text: `${hostOf(url || freeUrl())} is on its way: ${words} Open it in a minute.` },
  );
  const domain = S.site?.domain;
  if (domain) {
    const said = (domainCheck && 'words' in domainCheck && domainCheck.words) || `${hostOf(domain)} is not checked yet.`;
    lines.push(
      domainCheck?.ok ? { ok: true, text: shows(domainCheck.url) } : { ok: null, text: `${said} Check again from this walkthrough later.` },
    );
  }
  const lost = leftOut(missing);
  return lost ? [...lines, { ok: false, text: lost }] : lines;
}

export function doneButtons(): Html[] {
  return [
    kit().btn(context, 'Open the site ↗', call('_wsWzOpen', liveUrl()), true),
    kit().btn(context, 'Back to the builder', call('_wsWizClose')),
  ];
}
