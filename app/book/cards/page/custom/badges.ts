import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { pill } from '#core/page/kit.ts';
import { cellText } from '#book/records/shared/cell-value.ts';

interface Factor {
  label?: string;
  /** 0 to 100. */
  score?: number;
  known?: boolean;
}

const words = (value: unknown): string => cellText(value).trim();

export function _ccGradeChip(value: unknown): Html | '' {
  const grade = words(value).toUpperCase();
  return grade && html`<b class="cc-grade ${on._gradeColor(grade)}">${grade}</b>`;
}

export function _ccScoreChip(value: unknown): Html | '' {
  const score = Number(typeof value === 'number' ? value : words(value));
  if (Number.isNaN(score)) return html`${words(value)}`;
  return html`<span class="cc-score num ${on._oppStatusColor(score)}" title="${score}/100">${score}<small class="muted">/100</small></span>`;
}

/** Who is inactive, unqualified or disengaged is the opposite of the good word inside. */
const states = [
  [/replied|won|(?<![a-z])(?:engaged|active|qualified)/, 'green'],
  [/new|open/, 'text'],
  [/cold|lost|bounced|unsub/, 'red'],
] as const;

export function _ccStatusChip(value: unknown): Html | '' {
  const status = words(value);
  return status && pill(status.toUpperCase(), states.find(([state]) => state.test(status.toLowerCase()))?.[1] ?? 'muted');
}

export function _ccFactorsBadge(factors: unknown): Html | '' {
  if (!Array.isArray(factors) || !factors.length) return '';
  const one = ({ label = '', score = 0, known }: Factor): Html =>
    html`<i class="${known === false ? 'muted' : on._oppStatusColor(score)}" title="${label}: ${known === false ? 'n/a' : score}">${label.charAt(0) || ' '}</i>`;
  return html`<span class="cc-factors">${(factors as Factor[]).map((factor) => one(factor ?? {}))}</span>`;
}

/** The badge that a field is shown as; empty for one that is shown in words. */
export function _ccFieldBadgeHtml(key: string, value: unknown): Html | '' {
  if (value === undefined || value === null || value === '') return '';
  if (/factors$/i.test(key)) return _ccFactorsBadge(value);
  if (/grade$/i.test(key)) return _ccGradeChip(value);
  if (/score$/i.test(key)) return _ccScoreChip(value);
  return /^(status|stage)$/i.test(key) ? _ccStatusChip(value) : '';
}

/** The separate values of a field that may hold several. */
export function _ccSplitVals(value: unknown): string[] {
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value))
    return cellText(value)
      .split(',')
      .map((part) => part.trim())
      .filter(Boolean);
  return value
    .map((one: unknown) => {
      if (typeof one !== 'object' || one === null) return String(one ?? '');
      const { name, label, value: own } = one as { name?: unknown; label?: unknown; value?: unknown };
      return cellText(name || label || own || '');
    })
    .filter((text) => text.trim());
}
