/** The verbs beside a conversation. The inbox's rails and the Deep Dive all offer them from this one list, in one look. */
import { call, element, on } from '#core/page/handlers.ts';
import { type Call, html, type Html } from '#core/page/html.ts';
import { icon, type IconKey } from '#core/page/kit.ts';
import { isAccountKey } from '../../shared/bucket.ts';

/** An empty text means that it is not to be had here. */
export interface RailContext {
  hash: string;
  msgId: string;
  companyId: string;
  bucket?: string;
  /** The surface brings its own way to enrol. */
  enrollNoHash?: boolean;
}

export interface RailAction {
  key: string;
  label: string;
  labelHtml?(): Html;
  icon?: IconKey;
  /** `var(--red)` marks a verb that destroys; no other colour shows. */
  col?: string;
  needs?: 'hash' | 'msg' | 'msgOrHash' | 'company';
  workOnly?: boolean;
  bucketOnly?: boolean;
  showIf?(context: RailContext): boolean;
  fn(context: RailContext): Call;
}

/** Other features add their own. */
export const _ZV_RAIL_ACTIONS: RailAction[] = [
  { key: 'note', label: 'Add a note', icon: 'note', needs: 'company', fn: ({ companyId }) => call('_inboxAddNote', companyId) },
  {
    key: 'enrich',
    label: 'Enrich from this thread',
    icon: 'sparkle',
    needs: 'company',
    showIf: ({ hash, msgId }) => Boolean(hash || msgId),
    fn: ({ hash, companyId }) => call('_zvEnrichFromThread', hash, companyId),
  },
  {
    key: 'link',
    label: 'Link to a contact',
    icon: 'link',
    needs: 'msgOrHash',
    fn: ({ hash, msgId }) => (hash ? call('_inboxLinkThread', hash) : call('_inboxLinkContact', msgId)),
  },
  {
    key: 'enroll',
    label: 'Enroll in a sequence',
    icon: 'steps',
    workOnly: true,
    fn: ({ hash }) => call('_inboxEnrollThread', hash, element),
  },
  {
    key: 'pin',
    label: 'Pin thread here',
    icon: 'pin',
    needs: 'company',
    bucketOnly: true,
    fn: ({ companyId }) => call('_inboxPinCompany', companyId, element),
  },
];

function applies({ key, needs, workOnly, bucketOnly, showIf }: RailAction, context: RailContext): boolean {
  const { hash, msgId, companyId, bucket, enrollNoHash } = context;
  const at = { hash, msg: msgId, msgOrHash: hash || msgId, company: isAccountKey(companyId) };
  if ((needs && !at[needs]) || (workOnly && on._zvUiMode() === 'life') || (bucketOnly && !bucket)) return false;
  return (key !== 'enroll' || Boolean(hash || enrollNoHash)) && (showIf?.(context) ?? true);
}

export function _zvRailBtn({ label, labelHtml, icon: key, col }: Partial<RailAction>, press: Call): Html {
  return html`<button type="button" class="${col === 'var(--red)' ? 'rail-btn danger' : 'rail-btn'}" onclick="${press}">${key && icon(key, 13)}<span>${labelHtml?.() ?? label}</span></button>`;
}

export function _zvRailActionsHtml(context: RailContext, draw: (action: RailAction, press: Call, context: RailContext) => Html): Html {
  return html`${_ZV_RAIL_ACTIONS.filter((action) => applies(action, context)).map((action) => draw(action, action.fn(context), context))}`;
}
