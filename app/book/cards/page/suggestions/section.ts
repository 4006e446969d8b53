import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, iconButton, row } from '#core/page/kit.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { type Suggestion, suggestionsFor } from './suggest.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    suggestions?: Suggestion[];
  }
}

function line({ type, id }: CardContext, { key, title, detail, verb, press }: Suggestion): Html {
  const dismiss = iconButton({
    label: 'Don’t suggest this here',
    icon: 'close',
    small: true,
    press: call('_zvNaDismiss', type, id, key),
    more: { class: 'btn icon small dismiss' },
  });
  return row({
    title,
    ...(detail && { detail: html`<span class="cut" title="${detail}">${detail}</span>` }),
    actions: html`${dismiss}${button({ label: verb, small: true, press })}`,
  });
}

// Needs doing draws these rows too, under its own.
registerSection({
  type: 'next_actions',
  label: 'Suggested actions',
  desc: 'What could be done about the record now, with one press',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 5, h: 2 },
  loadEntity: async (context) => ({ suggestions: context.mode === 'room' ? [] : await suggestionsFor(context) }),
  count: ({ suggestions = [] }) => suggestions.length || undefined,
  renderEntity: (context) =>
    context.suggestions?.length && !on._isMirror(context) ? html`${context.suggestions.map((one) => line(context, one))}` : '',
});
