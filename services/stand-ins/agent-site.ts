import { photo } from './listing-feeds.ts';
import { startStandIn, type StandIn } from './stand-in.ts';

export interface SiteHome {
  /** The last part of its page's address. */
  slug: string;
  street: string;
  town: string;
  price: number;
  mls?: string;
  status?: string;
  photos?: string[];
  /** Its page tells search engines nothing, and people everything. */
  plain?: boolean;
}
export interface AgentSite extends StandIn {
  homes: SiteHome[];
  /** Who asks for a home that is gone is sent to the list. */
  sendsOn?: boolean;
}

const page = (title: string, body: string, head = ''): Buffer =>
  Buffer.from(
    `<!doctype html><html><head><title>${title}</title>${head}</head><body><nav><a href="/">Home</a> <a href="/our-listings">SOLD and for sale</a></nav>${body}<footer>Coastline Homes, $99,999 off</footer></body></html>`,
  );

function listingPage(home: SiteHome, url: string): Buffer {
  const { street, town, price, mls, status = 'Active', photos = [], plain } = home;
  const dollars = `$${price.toLocaleString('en-US')}`;
  const facts = `<ul><li>3 Beds</li><li>2.5 Baths</li><li>1,720 Sq. Ft.</li><li>Status: ${status}</li>${mls ? `<li>MLS® # ${mls}</li>` : ''}</ul>`;
  const images = photos.map((name) => `<img src="/photos/${name}">`).join('');
  const body = `<h1>${street}, ${town}, OR 97103</h1><p>${dollars}</p>${facts}${images}<img src="/logo.png"><p>Listed by: Dana Kessler</p>`;
  if (plain)
    return page(`${street}, ${town}, OR 97103`, body, photos[0] && `<meta property="og:image" content="${url}/photos/${photos[0]}">`);
  const told = {
    '@context': 'https://schema.org',
    '@type': 'RealEstateListing',
    about: {
      '@type': 'SingleFamilyResidence',
      address: { '@type': 'PostalAddress', streetAddress: street, addressLocality: town, addressRegion: 'OR', postalCode: '97103' },
      numberOfBedrooms: 3,
      floorSize: { value: 1720 },
      image: photos.map((name) => `${url}/photos/${name}`),
    },
    offers: { '@type': 'Offer', price },
  };
  return page('A home', body, `<script type="application/ld+json">${JSON.stringify(told)}</script>`);
}

/** An agent's website: its front page leads to a list of homes, each with a page of its own. */
export async function startAgentSite(homes: SiteHome[]): Promise<AgentSite> {
  const html = (bytes: Buffer) => ({ bytes, headers: { 'content-type': 'text/html; charset=utf-8' } });
  const standIn = await startStandIn([
    [/^GET \/$/, () => html(page('Coastline Homes', '<h1>Welcome</h1>'))],
    [
      /^GET \/our-listings$/,
      () => {
        const links = site.homes.map(({ slug, street }) => `<a href="/properties/${slug}/">${street}</a>`);
        return html(page('Our listings', `${links.join('')}<a href="/properties/search">Search</a><a href="/properties/{{slug}}">x</a>`));
      },
    ],
    [
      /^GET \/properties\/([^/]+)\/?$/,
      (_, slug) => {
        const home = site.homes.find((one) => one.slug === slug);
        if (!home && site.sendsOn) return { status: 302, headers: { location: '/our-listings' } };
        return home && html(listingPage(home, site.url));
      },
    ],
    [/^GET \/photos\/(.+)$/, () => ({ bytes: photo, headers: { 'content-type': 'image/jpeg' } })],
  ]);
  const site: AgentSite = Object.assign(standIn, { homes });
  return site;
}
