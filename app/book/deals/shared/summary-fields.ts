interface Described {
  key: string;
  label: string;
}
/** A question with a few answers; the weight of each is a score or a penalty from 0 to 1. */
export interface ChoiceField extends Described {
  type: 'enum';
  group: 'qual' | 'risk';
  options: readonly string[];
  scores?: { readonly [option: string]: number };
  penalty?: { readonly [option: string]: number };
}
export interface TextField extends Described {
  type: 'text' | 'textarea';
  group: 'text';
}
export type SummaryField = ChoiceField | TextField;

function question(key: string, label: string, scores: { readonly [option: string]: number }): ChoiceField {
  return { key, label, group: 'qual', type: 'enum', options: Object.keys(scores), scores };
}
const words = (key: string, label: string, type: TextField['type'] = 'textarea'): TextField => ({ key, label, group: 'text', type });

const risk = { Low: 0.04, Medium: 0.12, High: 0.22 };

/** How firm a deal is, as its seller sees it. */
export const DEAL_SUMMARY_FIELDS: readonly SummaryField[] = [
  question('budget', 'Budget', { Confirmed: 1, Likely: 0.66, Unknown: 0.33, None: 0 }),
  question('need', 'Need / pain', { Urgent: 1, Clear: 0.7, Vague: 0.33, None: 0 }),
  question('timeline', 'Timeline', { 'This quarter': 1, Defined: 0.66, Loose: 0.33, None: 0 }),
  question('technicalFit', 'Technical fit', { Strong: 1, Good: 0.7, Partial: 0.4, Poor: 0.1 }),
  question('accessToPower', 'Access to power', { 'Direct to decision-maker': 1, 'Via champion': 0.66, Gatekept: 0.3, None: 0 }),
  question('champion', 'Champion', { Strong: 1, Emerging: 0.5, None: 0 }),
  { key: 'riskLevel', label: 'Risk level', group: 'risk', type: 'enum', options: Object.keys(risk), penalty: risk },
  words('risks', 'Risks'),
  words('objections', 'Objections'),
  words('competition', 'Competition', 'text'),
  words('decisionProcess', 'Decision process'),
  words('nextSteps', 'Next steps'),
];

/** The answers on a deal, by the key of their field. */
export type DealSummary = { readonly [key: string]: string };

export const choiceFields: readonly ChoiceField[] = DEAL_SUMMARY_FIELDS.filter((field) => field.type === 'enum');
