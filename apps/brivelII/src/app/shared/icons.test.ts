import { readdirSync, readFileSync } from 'node:fs';
import { expect, it } from 'vitest';

const folder = 'apps/brivelII/src/app';
const camelCase = (name: string) => name.replace(/-(\w)/g, (_, letter: string) => letter.toUpperCase());

it('contains every icon that a template uses', () => {
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' });
  const text = (file: string) => readFileSync(`${folder}/${file}`, 'utf8');
  const drawn = new Set(
    files
      .filter((file) => /icons\.ts$/.test(file))
      .flatMap((file) =>
        [...text(file).matchAll(/^(?:export const| {2})\s*(\w+)/gm)].map(([, name]) => name),
      ),
  );
  const missing = files
    .filter((file) => /\.(html|component\.ts|page\.ts)$/.test(file))
    .flatMap((file) =>
      [...text(file).matchAll(/<ion-icon\b[^>]*?\sname="([\w-]+)"/g)]
        .filter(([, name]) => !drawn.has(camelCase(name!)))
        .map(([, name]) => `${file}: ${name}`),
    );
  expect(missing).toEqual([]);
});
