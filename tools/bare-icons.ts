import type { Plugin } from 'vite';

/** The icon package repeats one long tag around every drawing. The page writes its own, so the first script is spared them. */
export const bareIcons: Plugin = {
  name: 'bare-icons',
  transform: {
    filter: { id: /lucide-static\/dist\/esm\/icons\// },
    handler: (code) => ({ code: code.replace(/\s*<svg[^>]*>/, '<svg>').replace(/>\s+(?=[<`])/g, '>'), map: null }),
  },
};
