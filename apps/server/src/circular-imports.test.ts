/*
 * Bundles the server and the app from their entry files with rolldown, and fails if this logs any
 * message, such as a warning about circular imports.
 */
import { rolldown } from 'rolldown';
import { expect, it } from 'vitest';

it.each(['apps/server/src/main.ts', 'apps/brivelII/src/main.ts'])(
  'finds no files that import each other in a circle: %s',
  async (input) => {
    const warnings: string[] = [];
    const bundle = await rolldown({
      input,
      external: /^(?![./]|@app\/|@common\/)/,
      checks: { circularDependency: true, ineffectiveDynamicImport: false },
      onLog: (_, { message }) => warnings.push(message),
    });
    await bundle.generate();
    expect(warnings).toEqual([]);
  },
);
