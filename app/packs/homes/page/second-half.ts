import { loader, on } from '#core/page/handlers.ts';

const start = loader(() => import('./start/index.ts'));

on._zvsAction('seller_page', async ({ who }) => (await start()).openSeller(who));
on._zvsAction('seller_pages', async () => (await start()).openSellerPages());
