import { agents } from '#ai/agents/server/index.ts';
import { chat } from '#ai/chat/server/index.ts';
import { mcp } from '#ai/mcp/server/index.ts';
import { models } from '#ai/models/server/index.ts';
import { tools } from '#ai/tools/server/index.ts';
import { backup } from '#book/backup/server/index.ts';
import { cards } from '#book/cards/server/index.ts';
import { companies } from '#book/companies/server/index.ts';
import { contacts } from '#book/contacts/server/index.ts';
import { crmSync } from '#book/crm-sync/server/index.ts';
import { deals } from '#book/deals/server/index.ts';
import { documents } from '#book/documents/server/index.ts';
import { imports } from '#book/imports/server/index.ts';
import { leads } from '#book/leads/server/index.ts';
import { lists } from '#book/lists/server/index.ts';
import { memory } from '#book/memory/server/index.ts';
import { notes } from '#book/notes/server/index.ts';
import { proposals } from '#book/proposals/server/index.ts';
import { recordPage } from '#book/record-page/server/index.ts';
import { records } from '#book/records/server/index.ts';
import { search } from '#book/search/server/index.ts';
import { tidy } from '#book/tidy/server/index.ts';
import { briefs } from '#day/briefs/server/index.ts';
import { calendar } from '#day/calendar/server/index.ts';
import { deepDive } from '#day/deep-dive/server/index.ts';
import { home } from '#day/home/server/index.ts';
import { meetings } from '#day/meetings/server/index.ts';
import { start } from '#day/start/server/index.ts';
import { walkthroughs } from '#day/walkthroughs/server/index.ts';
import { help } from '#frame/help/server/index.ts';
import { navigation } from '#frame/navigation/server/index.ts';
import { security } from '#frame/security/server/index.ts';
import { settings } from '#frame/settings/server/index.ts';
import { themes } from '#frame/themes/server/index.ts';
import { competitors } from '#insight/competitors/server/index.ts';
import { dashboards } from '#insight/dashboards/server/index.ts';
import { maps } from '#insight/maps/server/index.ts';
import { reports } from '#insight/reports/server/index.ts';
import { research } from '#insight/research/server/index.ts';
import { capture } from '#mail/capture/server/index.ts';
import { inbox } from '#mail/inbox/server/index.ts';
import { filing } from '#mail/filing/server/index.ts';
import { composer } from '#mail/composer/server/index.ts';
import { life } from '#mail/life/server/index.ts';
import { mailbox } from '#mail/mailbox/server/index.ts';
import { templates } from '#mail/templates/server/index.ts';
import { messageFileRoutes } from '#mail/message-files/server/index.ts';
import { automations } from '#outreach/automations/server/index.ts';
import { engagement } from '#outreach/engagement/server/index.ts';
import { sequences } from '#outreach/sequences/server/index.ts';
import { texts } from '#outreach/texts/server/index.ts';
import { tracking } from '#outreach/tracking/server/index.ts';
import { areas } from '#packs/areas/server/index.ts';
import { club } from '#packs/club/server/index.ts';
import { creators } from '#packs/creators/server/index.ts';
import { events } from '#packs/events/server/index.ts';
import { feeds } from '#packs/feeds/server/index.ts';
import { homes } from '#packs/homes/server/index.ts';
import { market } from '#packs/market/server/index.ts';
import { packs } from '#packs/registry/server/index.ts';
import { showings } from '#packs/showings/server/index.ts';
import { surroundingsFeature } from '#packs/surroundings/server/index.ts';
import { values } from '#packs/values/server/index.ts';
import { websites } from '#packs/websites/server/index.ts';
import { teamChat } from '#team/chat/server/index.ts';
import { organization } from '#team/organization/server/index.ts';
import { teamDashboard } from '#team/dashboard/server/index.ts';
import { ownerConsole } from '#team/owner-console/server/index.ts';
import { phone } from '#team/phone/server/index.ts';
import { securityPolicy } from '#team/policy/server/index.ts';
import { privacy } from '#team/privacy/server/index.ts';
import { netZones } from '#team/net-zones/server/index.ts';
import { sharing } from '#team/sharing/server/index.ts';
import { teamSync } from '#team/sync/server/index.ts';
import { usage } from '#team/usage/server/index.ts';
import { zoneBuilder } from '#zones/builder/server/index.ts';
import { campaigns } from '#zones/campaigns/server/index.ts';
import { desk } from '#zones/desk/server/index.ts';
import { defaultsOfZones } from '#zones/defaults/server/index.ts';
import { hub } from '#zones/hub/server/index.ts';
import { links } from '#zones/links/server/index.ts';
import { looks } from '#zones/looks/server/index.ts';
import { zoneMail } from '#zones/mails/server/index.ts';
import { partnerZones } from '#zones/partner-zones/server/index.ts';
import { projectZones } from '#zones/projects/server/index.ts';
import { quotes } from '#zones/quotes/server/index.ts';
import { zoneTriggers } from '#zones/triggers/server/index.ts';
import { salesZones } from '#zones/sales-zones/server/index.ts';
import { workZonesFeature } from '#zones/work-zones/server/index.ts';
import type { ServerFeature } from '#core/server/feature.ts';

/** Every feature of the server; hooks and write hooks run in this order. */
export const features: ServerFeature[] = [
  // Its gate stands before whatever the others answer.
  securityPolicy,
  agents,
  chat,
  mcp,
  models,
  tools,
  backup,
  cards,
  companies,
  contacts,
  crmSync,
  deals,
  documents,
  imports,
  leads,
  lists,
  memory,
  notes,
  proposals,
  recordPage,
  records,
  search,
  tidy,
  briefs,
  calendar,
  deepDive,
  home,
  meetings,
  start,
  walkthroughs,
  help,
  navigation,
  security,
  settings,
  themes,
  competitors,
  dashboards,
  maps,
  reports,
  research,
  capture,
  composer,
  inbox,
  filing,
  life,
  mailbox,
  templates,
  messageFileRoutes,
  automations,
  engagement,
  sequences,
  texts,
  tracking,
  club,
  creators,
  events,
  areas,
  homes,
  feeds,
  market,
  values,
  surroundingsFeature,
  packs,
  showings,
  websites,
  teamChat,
  organization,
  ownerConsole,
  netZones,
  sharing,
  phone,
  privacy,
  teamSync,
  teamDashboard,
  usage,
  campaigns,
  defaultsOfZones,
  hub,
  links,
  desk,
  looks,
  zoneMail,
  zoneTriggers,
  zoneBuilder,
  quotes,
  projectZones,
  workZonesFeature,
  partnerZones,
  salesZones,
];
