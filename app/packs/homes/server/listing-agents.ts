// Whose a listing is, and whose name goes out with what is booked on it.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import type { Config } from '#core/shared/config.ts';
import { nameKey as _lsNameKey } from '#book/contacts/shared/name-key.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { initialsOf, type AgentCard } from '../shared/buyer-zone.ts';
import { manageAgent, type ListingAgent, type ManagedAgent, type OwnListing } from '../shared/listing-agents.ts';
import { listings, type ListingAgents } from './door.ts';
import { _sdAgentCard } from './zones/zone-records.ts';

const address = (value: unknown): string => text(value).toLowerCase();
const nobody: ListingAgent = { id: '', name: '', email: '', phone: '', firm: '' };

const _lsManaged = ({ managedAgents }: Partial<Config>): readonly ManagedAgent[] => managedAgents ?? [];
const isAgent = (agent: Pick<ListingAgent, 'id' | 'email' | 'name'>, managed: ManagedAgent): boolean =>
  (managed.id !== '' && managed.id === agent.id) ||
  (managed.email !== '' && address(managed.email) === agent.email) ||
  (_lsNameKey(managed.name) !== '' && _lsNameKey(managed.name) === _lsNameKey(agent.name));

export function makeListingAgents(app: App): ListingAgents {
  const { store } = app;

  const _lsAgentKeyFor = (type: string): string | undefined =>
    app
      .use(listings)
      ._agentCarriedTypes()
      .find((carried) => carried.type === type && carried.side === 'carries')?.key;

  function _lsListingAgent(listing: object): ListingAgent {
    const key = _lsAgentKeyFor(firstText(listing, '_type') || 'on_market');
    if (!key) return nobody;
    const named = { ...nobody, name: firstText(listing, key) };
    const contact = store.get('contact', firstText(listing, `${key}Ref`).replace(/^[^:]*:/, ''));
    if (!contact) return named;
    const company = contact.companyId ? store.get('company', contact.companyId) : null;
    const email = address(contact.email);
    return {
      id: contact.id,
      name: personName(contact) || named.name || email,
      email,
      phone: firstText(contact, 'phone', 'mobile'),
      firm: firstText(company ?? {}, 'companyName', 'name'),
    };
  }

  async function _lsMine(config: Config, listing: object): Promise<OwnListing> {
    const agent = _lsListingAgent(listing);
    if (!agent.id && !agent.name) return { mine: true, why: 'unassigned', agent };
    const own = Object(config.zevirAgent) as Partial<AgentCard>;
    const me = await app.use(listings)._bzMe(config);
    const addresses = [config.userEmail, own.email, me?.email].map(address).filter(Boolean);
    const names = [config.userName, me && personName(me), own.name].map((name) => _lsNameKey(text(name))).filter(Boolean);
    const isMe = agent.id
      ? agent.id === me?.id || addresses.includes(agent.email)
      : addresses.includes(agent.email) || names.includes(_lsNameKey(agent.name));
    if (isMe) return { mine: true, why: 'you', agent };
    const managedAs = _lsManaged(config).find((managed) => isAgent(agent, managed));
    return managedAs ? { mine: true, why: 'managed', agent, managedAs } : { mine: false, why: 'other', agent };
  }

  async function _lsAgentCardFor(config: Config, listing: object): Promise<AgentCard> {
    const card = await _sdAgentCard(app, config);
    const { why, agent } = await _lsMine(config, listing);
    if (why === 'you' || why === 'unassigned' || !agent.name) return card;
    return {
      ...card,
      name: agent.name,
      initials: initialsOf(agent.name) || '·',
      email: agent.email || card.email,
      phone: agent.phone || card.phone,
      firm: agent.firm || card.firm,
      photo: agent.id ? '' : card.photo,
    };
  }

  return { _lsListingAgent, _lsMine, _lsManaged, _lsAgentCardFor };
}

const typed = z.string().trim().max(200).default('');

export const answerManaged: Answered = answer(
  manageAgent,
  { contactId: typed, name: typed, email: typed, on: z.boolean() },
  async ({ contactId: id = '', name = '', email = '', on }, app) => {
    if (!id && !name && !email) return refuse(400, 'This listing names no agent.');
    const agent = { id, name, email: address(email) };
    const { managedAgents: managed = [] } = await app.saveConfig((now) => {
      const others = _lsManaged(now).filter((known) => !isAgent(agent, known));
      return { managedAgents: on ? [...others, agent] : others };
    });
    return { ok: true, managed };
  },
);
