// Builds the page and the server's bundle: `npm run build`.
import { buildApp } from './build-server.ts';

await buildApp();
