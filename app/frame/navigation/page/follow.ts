/** What surrounds every screen follows the settings, whichever window changed them. */
import { ask } from '#core/page/ask.ts';
import { on, wrap } from '#core/page/handlers.ts';
import type { Config } from '#core/shared/config.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { followItems } from './items.ts';

const menus = ({ navItems, navPlacement, navIconsOnly }: Config): unknown => [navItems, navPlacement, navIconsOnly];
const person = ({ userName, callerName, userEmail, avatar }: Config): unknown => [userName, callerName, userEmail, avatar];
const backdrop = ({ frame }: Config): unknown => [frame];

/** The settings as this window last read them. */
export let known: Config | undefined;

async function follow(): Promise<void> {
  const config = await ask(readConfig, {});
  if ('error' in config) return;
  const before = known;
  known = config;
  const isNews = (part: (config: Config) => unknown): boolean =>
    before !== undefined && JSON.stringify(part(before)) !== JSON.stringify(part(config));
  if (isNews(menus)) followItems(config, before?.navItems);
  if (isNews(person)) void on._navDrawMe();
  if (isNews(backdrop)) on._frameApply(config.frame);
}

wrap('onEvent', 'navigation', (before) => (event) => {
  if (event.type === 'config_changed') void follow();
  before(event);
});
void follow();
