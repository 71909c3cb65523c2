import { defineConfig } from 'vite';

// `npm run dev` serves the interface from the sources and forwards API calls to a running bot.
const bot = process.env.QV_BOT ?? 'http://127.0.0.1:2727';

export default defineConfig({
  build: {
    target: 'es2022',
    assetsInlineLimit: 0, // the content security policy forbids data: URLs
    modulePreload: { polyfill: false },
    reportCompressedSize: false,
    rollupOptions: {
      // The "use client" directives of the libraries only matter for server-side rendering.
      onwarn: (warning, warn) => warning.code !== 'MODULE_LEVEL_DIRECTIVE' && warn(warning),
    },
  },
  server: { proxy: { '/api': bot, '/ws': { target: bot, ws: true } } },
});
