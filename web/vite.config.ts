import { fileURLToPath } from "node:url";
import { defineConfig } from "vite";

export default defineConfig({
  base: "/",
  resolve: {
    alias: { "@schema": fileURLToPath(new URL("generated/kelbrant/v1", import.meta.url)) },
  },
  esbuild: { jsx: "automatic", legalComments: "none" },
  build: {
    target: "es2022",
    emptyOutDir: true,
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 2000,
  },
  server: { port: 8081 },
});
