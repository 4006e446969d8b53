import type { Config } from './config.ts';

/** Where the outside services are reached, by the configuration key that can point each of them elsewhere. */
const publicAddresses = {
  openaiUrl: 'https://api.openai.com/v1',
  anthropicUrl: 'https://api.anthropic.com/v1',
  geminiUrl: 'https://generativelanguage.googleapis.com/v1beta',
  ollamaUrl: 'http://127.0.0.1:11434',

  gmailImapUrl: 'imaps://imap.gmail.com:993',
  gmailSmtpUrl: 'smtps://smtp.gmail.com:465',
  outlookImapUrl: 'imaps://outlook.office365.com:993',
  outlookSmtpUrl: 'smtp://smtp.office365.com:587',
  googleSignInUrl: 'https://accounts.google.com/o/oauth2/v2/auth',
  googleTokenUrl: 'https://oauth2.googleapis.com/token',
  googleRevokeUrl: 'https://oauth2.googleapis.com/revoke',
  gmailUrl: 'https://gmail.googleapis.com/gmail/v1',
  googleCalendarUrl: 'https://www.googleapis.com/calendar/v3',
  googlePeopleUrl: 'https://people.googleapis.com/v1',
  microsoftSignInUrl: 'https://login.microsoftonline.com',
  graphUrl: 'https://graph.microsoft.com/v1.0',

  hubspotUrl: 'https://api.hubapi.com',
  sfLoginHost: 'https://login.salesforce.com',
  dynamicsDiscoveryUrl: 'https://globaldisco.crm.dynamics.com/api/discovery/v2.0',
  pipelineCrmUrl: 'https://api.pipelinecrm.com/api/v3',
  apolloUrl: 'https://api.apollo.io/api/v1',

  pageSpeedUrl: 'https://www.googleapis.com/pagespeedonline/v5',
  firebaseHostingUrl: 'https://firebasehosting.googleapis.com/v1beta1',
  newsUrl: 'https://news.google.com',
  faviconUrl: 'https://www.google.com/s2/favicons',
  dnsUrl: 'https://dns.google/resolve',

  upsUrl: 'https://www.ups.com',
  uspsUrl: 'https://tools.usps.com',
  fedexUrl: 'https://www.fedex.com',

  nominatimUrl: 'https://nominatim.openstreetmap.org',
  overpassUrl: 'https://overpass-api.de/api/interpreter',
  mapKitUrl: 'https://cdn.apple-mapkit.com/mk/5.x.x/mapkit.js',
  weatherKitUrl: 'https://weatherkit.apple.com/api/v1',
  weatherUrl: 'https://wttr.in',
  openMeteoUrl: 'https://api.open-meteo.com/v1',
  weatherArchiveUrl: 'https://archive-api.open-meteo.com/v1',
  airQualityUrl: 'https://air-quality-api.open-meteo.com/v1',
  wikipediaUrl: 'https://en.wikipedia.org',
  wikimediaUrl: 'https://commons.wikimedia.org',
  censusUrl: 'https://api.census.gov/data',
  censusGeocoderUrl: 'https://geocoding.geo.census.gov/geocoder',
  arcgisSearchUrl: 'https://www.arcgis.com/sharing/rest/search',
  schoolsUrl: 'https://services1.arcgis.com/Ua5sjt3LWTPigjyD/arcgis/rest/services/School_Characteristics_Current/FeatureServer/1',
  arcgisHubUrl: 'https://hub.arcgis.com/api/v3',
  fredUrl: 'https://fred.stlouisfed.org',
  fbiCrimeUrl: 'https://api.usa.gov/crime/fbi/cde',
  ffiecUrl: 'https://files.ffiec.cfpb.gov',
  repliersUrl: 'https://api.repliers.io',
  repliersImagesUrl: 'https://cdn.repliers.io',
  simplyRetsUrl: 'https://api.simplyrets.com',
  bridgeUrl: 'https://api.bridgedataoutput.com/api/v2',
  sparkUrl: 'https://replication.sparkapi.com/Reso',
  trestleUrl: 'https://api.cotality.com/trestle',
} as const;

/** The product's own cloud services, which have an address only where the configuration gives one. */
const ownServices = {
  siteBaseUrl: 'zovira website',
  roomBaseUrl: 'zone page host',
  transportProxyUrl: 'sharing service',
  transportProxyUrlAlt: 'second address of the sharing service',
  firebaseDbUrl: 'sharing database',
  organizationUrl: 'organization service',
  aiProxyUrl: 'zovira AI service',
  systemEmailUrl: 'system mail relay',
  eventRoomsUrl: 'event page service',
  leadsPullUrl: 'web form service',
  trackPixelBase: 'open tracking service',
  trackClickBase: 'click tracking service',
  zevirFnUrl: 'showing day service',
  findUrl: 'home search service',
  usageEventsUrl: 'usage event service',
} as const;

export type OwnService = keyof typeof ownServices;

/** Where each of them stands under the one address of `npm run cloud`. */
export const cloudPaths: Record<Exclude<OwnService, 'transportProxyUrlAlt'>, string> = {
  siteBaseUrl: '',
  roomBaseUrl: '/r',
  transportProxyUrl: '/transport',
  firebaseDbUrl: '/database',
  organizationUrl: '/organization',
  aiProxyUrl: '/ai',
  systemEmailUrl: '/system-mail',
  eventRoomsUrl: '/events',
  leadsPullUrl: '/leads',
  trackPixelBase: '/tracking/open',
  trackClickBase: '/tracking/click',
  zevirFnUrl: '/showings',
  findUrl: '/find',
  usageEventsUrl: '/usage-events',
};

/** The addresses that a cloud gives to the services for which the configuration names none. */
export function cloudAddresses(config: Config, cloud: string | undefined): Config {
  if (!cloud) return {};
  const unset = Object.entries(cloudPaths).filter(([service]) => !address(config, service as OwnService));
  return Object.fromEntries(unset.map(([service, path]) => [service, cloud.replace(/\/+$/, '') + path]));
}

export type OutsideService = keyof typeof publicAddresses | OwnService;
declare module './config.ts' {
  interface ConfigKeys extends Record<OutsideService, string> {}
}

/** Without a slash at its end; empty for a service of our own that has none yet. */
export function address(config: Config, service: OutsideService): string {
  const known: Partial<Record<OutsideService, string>> = publicAddresses;
  return (config[service]?.trim() || known[service] || '').replace(/\/+$/, '');
}

export function isOwnService(config: Config, url: string): boolean {
  return Object.keys(ownServices).some((service) => {
    const base = address(config, service as OwnService);
    return base && `${url}/`.startsWith(`${base}/`);
  });
}

const eventsOperation = /\/(?:publish|get|img|register|regsPull|regsAck|delete|unregister|promote|nameClaim|nameRelease|seqSend|seqQueue)$/;
/** The events service without an operation at its end, as older settings have it; an operation follows as `/seqQueue`. */
export function eventsBase(config: Config): string {
  return address(config, 'eventRoomsUrl').replace(eventsOperation, '');
}

/** What to tell the user when `address` is empty. */
export function noAddress(service: OwnService): string {
  return `The ${ownServices[service]} is not set up. Start zovira with ZOVIRA_CLOUD set to the address of its cloud.`;
}
