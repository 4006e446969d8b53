import { shortCount } from '#core/shared/counted.ts';
import { dayKey, num, str } from '#packs/registry/shared/fields.ts';
import { html, type Markup } from '../text.ts';
import { countField } from './general.ts';
import { commonFields, dots, form, formFields, kind, nothing, section, standardFields, within, type BlockKind } from './kind.ts';

interface Channel {
  platform: string;
  handle: string;
  followers: number;
  views: number;
  /** In percent. */
  eng: number;
  rates: [label: string, amount: number][];
  age: string;
  split: string;
  where: string;
}
interface Content {
  name: string;
  platform: string;
  date: string;
  url: string;
}
const figure = (value: string, label: string): Markup => html`<div><dd>${value}</dd><dt>${label}</dt></div>`;

export const creator: { [kind: string]: BlockKind } = {
  latest_content: kind<Content[]>({
    label: 'Latest content',
    desc: 'What you published last, with its links',
    group: 'Creator',
    needs: ['content_piece'],
    fields: [...commonFields, countField(6)],
    defaults: { heading: 'Latest', count: 6 },
    async load({ store, today }, block) {
      return (await store.find('content_piece'))
        .filter(({ status }) => /\b(?:published|evergreen)/i.test(str(status)))
        .map(({ name, platform, publishDate, url }) => ({
          name: str(name),
          platform: str(platform),
          date: dayKey(publishDate),
          url: str(url),
        }))
        .filter(({ name, date }) => name && date <= today)
        .toSorted((a, b) => b.date.localeCompare(a.date))
        .slice(0, within(block['count'], 1, 60, 6));
    },
    render(block, pieces, R) {
      if (!pieces.length) return nothing(block, R, 'Nothing published yet. A content piece whose status is Published shows here.');
      const cards = pieces.map(({ name, platform, date, url }) => {
        const content = html`<span class="card-text"><small>${dots(platform, R.fmtDate(date))}</small><b>${name}</b></span>`;
        const target = R.link(url);
        return target ? html`<a class="card" href="${target}" rel="noopener">${content}</a>` : html`<div class="card">${content}</div>`;
      });
      return section(block, html`<div class="cards">${cards}</div>`);
    },
  }),
  audience: kind<Channel[]>({
    label: 'Audience',
    desc: 'Followers, views and rates of your channels',
    group: 'Creator',
    needs: ['creator_channel'],
    fields: commonFields,
    defaults: { heading: 'My audience' },
    async load({ store }) {
      return (await store.find('creator_channel')).map((channel) => ({
        platform: str(channel.platform) || str(channel.name),
        handle: str(channel.handle),
        followers: num(channel.followers),
        views: num(channel.avgViews),
        eng: Number.parseFloat(str(channel.avgEngagement)) || 0,
        rates: (
          [
            ['Short video', num(channel.rateShort)],
            ['Long video', num(channel.rateLong)],
            ['Post', num(channel.ratePost)],
            ['Usage rights', num(channel.rateUsage)],
          ] as Channel['rates']
        ).filter(([, amount]) => amount > 0),
        age: str(channel.audienceAge),
        split: str(channel.audienceSplit),
        where: str(channel.topCountries),
      }));
    },
    render(block, channels, R) {
      if (!channels.length) return nothing(block, R, 'Add a Channel in zovira to show your audience here.');
      const drawn = channels.map(({ platform, handle, followers, views, eng, rates, age, split, where }) => {
        const figures = [
          followers > 0 && figure(shortCount(followers), 'Followers'),
          views > 0 && figure(shortCount(views), 'Average views'),
          eng > 0 && figure(`${eng}%`, 'Engagement'),
          rates.map(([label, amount]) => figure(R.money(amount), label)),
        ];
        const about = dots(age, split, where);
        return html`<div class="channel"><h3>${platform} <span class="muted">${handle}</span></h3><dl class="facts">${figures}</dl>${about && html`<p class="muted">${about}</p>`}</div>`;
      });
      return section(block, drawn);
    },
  }),
  brand_inquiry: {
    label: 'Brand inquiry form',
    desc: 'Brands ask for a deal',
    group: 'Creator',
    form: 'brand_inquiry',
    needs: ['brand_deal'],
    fields: [...commonFields, ...formFields],
    defaults: { heading: 'Work with me' },
    render(block, _, R) {
      const fields = [{ label: 'Brand', half: true, required: true }, { label: 'Budget', half: true }, ...standardFields];
      const drawn = form(R, block, 'brand_inquiry', fields);
      return drawn && section(block, drawn);
    },
  },
};
