import { on } from '#core/page/handlers.ts';
import { hasWalkthrough, _zvsWizOpen } from './walkthroughs.ts';

export interface ActOptions {
  /** The name that was given with it. */
  who?: string;
  /** The record that it is done for. */
  type?: string;
  id?: string;
  contactId?: string;
  /** A buyer's zone. */
  zoneId?: string;
}
const actions = new Map<string, (options: ActOptions) => unknown>([
  [
    'sequence',
    async () => {
      await on.goPanel('sequences');
      await on.newSequence();
    },
  ],
]);

/** Adds something that the start page can do; a walkthrough of the same name takes its place. */
export function addAction(name: string, run: (options: ActOptions) => unknown): void {
  actions.set(name, run);
}

/** Whether this app can do what a request named. */
export const canAct = (name: string): boolean => hasWalkthrough(name) || actions.has(name);

export async function act(name: string, options: ActOptions = {}): Promise<void> {
  await (hasWalkthrough(name) ? _zvsWizOpen(name, options) : actions.get(name)?.(options));
}

const asked: Partial<Record<string, string>> = {
  today: 'what’s my day look like',
  tomorrow: 'what does tomorrow look like',
  listings: 'listings',
  matches: 'matches',
};
const focused: Partial<Record<string, string>> = { find: 'bring up ', company: 'bring up company ' };
const acted: Partial<Record<string, string>> = {
  openhouse: 'open_house',
  addbuyer: 'add_buyer',
  addseller: 'add_seller',
  seller: 'seller_page',
  showing: 'showing_day',
  pzone: 'prospect_zone',
  event: 'event',
  sequence: 'sequence',
  zones: 'zones',
  spages: 'seller_pages',
};

export async function _zvsChip(key: string): Promise<void> {
  const [text, prefix, action] = [asked[key], focused[key], acted[key]];
  if (hasWalkthrough(key)) await _zvsWizOpen(key);
  else if (text) await on._zvsAsk(text);
  else if (prefix) on._zvsFocus(prefix);
  else await act(action ?? key);
}
