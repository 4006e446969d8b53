import { agent } from '#agent/server/index.ts';
import { ai } from '#ai/server/index.ts';
import { analysis } from '#analysis/server/index.ts';
import { automations } from '#automations/server/index.ts';
import { backup } from '#backup/server/index.ts';
import { brief } from '#brief/server/index.ts';
import { calendar } from '#calendar/server/index.ts';
import { capture } from '#capture/server/index.ts';
import { cards } from '#cards/server/index.ts';
import { charts } from '#charts/server/index.ts';
import { chat } from '#chat/server/index.ts';
import { club } from '#club/server/index.ts';
import { companies } from '#companies/server/index.ts';
import { competitors } from '#competitors/server/index.ts';
import { contacts } from '#contacts/server/index.ts';
import { creators } from '#creators/server/index.ts';
import { deals } from '#deals/server/index.ts';
import { demo } from '#demo/server/index.ts';
import { directory } from '#directory/server/index.ts';
import { engagement } from '#engagement/server/index.ts';
import { entity } from '#entity/server/index.ts';
import { events } from '#events/server/index.ts';
import { find } from '#find/server/index.ts';
import { geo } from '#geo/server/index.ts';
import { home } from '#home/server/index.ts';
import { inbox } from '#inbox/server/index.ts';
import { integrations } from '#integrations/server/index.ts';
import { leads } from '#leads/server/index.ts';
import { links } from '#links/server/index.ts';
import { lists } from '#lists/server/index.ts';
import { look } from '#look/server/index.ts';
import { mail } from '#mail/server/index.ts';
import { mcp } from '#mcp/server/index.ts';
import { meetings } from '#meetings/server/index.ts';
import { nav } from '#nav/server/index.ts';
import { netzone } from '#netzone/server/index.ts';
import { notes } from '#notes/server/index.ts';
import { owner } from '#owner/server/index.ts';
import { packs } from '#packs/server/index.ts';
import { places } from '#places/server/index.ts';
import { privacy } from '#privacy/server/index.ts';
import { proposal } from '#proposal/server/index.ts';
import { prospect } from '#prospect/server/index.ts';
import { records } from '#records/server/index.ts';
import { resources } from '#resources/server/index.ts';
import { search } from '#search/server/index.ts';
import { security } from '#security/server/index.ts';
import { sequences } from '#sequences/server/index.ts';
import { settings } from '#settings/server/index.ts';
import { sharing } from '#sharing/server/index.ts';
import { showing } from '#showing/server/index.ts';
import { sitebuilder } from '#sitebuilder/server/index.ts';
import { sms } from '#sms/server/index.ts';
import { start } from '#start/server/index.ts';
import { support } from '#support/server/index.ts';
import { sync } from '#sync/server/index.ts';
import { teamsync } from '#teamsync/server/index.ts';
import { tools } from '#tools/server/index.ts';
import { tracking } from '#tracking/server/index.ts';
import { usage } from '#usage/server/index.ts';
import { windows } from '#windows/server/index.ts';
import { zone } from '#zone/server/index.ts';
import type { ServerFeature } from '#core/server/feature.ts';

/** Every feature of the server; hooks and write hooks run in this order. */
export const features: ServerFeature[] = [
  agent,
  ai,
  analysis,
  automations,
  backup,
  brief,
  calendar,
  capture,
  cards,
  charts,
  chat,
  club,
  companies,
  competitors,
  contacts,
  creators,
  deals,
  demo,
  directory,
  engagement,
  entity,
  events,
  find,
  geo,
  home,
  inbox,
  integrations,
  leads,
  links,
  lists,
  look,
  mail,
  mcp,
  meetings,
  nav,
  netzone,
  notes,
  owner,
  packs,
  places,
  privacy,
  proposal,
  prospect,
  records,
  resources,
  search,
  security,
  sequences,
  settings,
  sharing,
  showing,
  sitebuilder,
  sms,
  start,
  support,
  sync,
  teamsync,
  tools,
  tracking,
  usage,
  windows,
  zone,
];
