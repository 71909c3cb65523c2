import { defineConfig } from 'vite';

// `npm run dev` shows the interface as it is edited, with the data of a bot on this machine.
const bot = process.env.QV_BOT ?? 'http://127.0.0.1:2727';

export default defineConfig({
  build: { target: 'es2021', assetsInlineLimit: 0, modulePreload: { polyfill: false } },
  server: { proxy: { '/api': bot, '/ws': { target: bot, ws: true } } },
});
