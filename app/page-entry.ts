import '#core/page/ground.ts';
import './features.page.ts';
import { start } from '#core/page/start.ts';

start();
