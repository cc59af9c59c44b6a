/*
 * Runs the project's own lint rule on a short text and checks which lines it reports. Restricted
 * and allowed calls stand in the same text, so one run shows both that the rule finds the former
 * and that it ignores the latter.
 */
import { Linter } from 'eslint';
import { resolve } from 'node:path';
import tseslint from 'typescript-eslint';
import { expect, it } from 'vitest';

/**
 * The path starts at the working directory, so the tests have to run from the folder that contains
 * `tools`.
 */
const rulePath = resolve('tools/only-in-tap.js');
const { default: onlyInTap } = await import(rulePath);

const restrictedLines = [
  "window.open('https://example.org');",
  "navigator.clipboard.writeText('Hello');",
  "navigator.share({ title: 'Hello' });",
  'Notification.requestPermission();',
  'field?.showPicker();',
  "document.querySelector('input')!.click();",
];
const allowedLines = [
  "indexedDB.open('drafts');",
  'navigator.canShare({});',
  "document.querySelector('a')!.click();",
  'button.click();',
];

it('reports what browsers only allow during a tap, and nothing else', () => {
  const lines = [...restrictedLines, ...allowedLines];
  const text = `declare const field: HTMLInputElement | undefined, button: HTMLElement;\n${lines.join('\n')}`;
  const config = {
    files: ['**/*.ts'],
    languageOptions: {
      parser: tseslint.parser,
      parserOptions: { projectService: { allowDefaultProject: ['*.ts'] }, tsconfigRootDir: process.cwd() },
    },
    plugins: { app: { rules: { 'only-in-tap': onlyInTap } } },
    rules: { 'app/only-in-tap': 'error' },
  };
  const messages = new Linter().verify(text, config as Linter.Config, 'example.ts');
  expect(messages.map(({ line }) => lines[line - 2])).toEqual(restrictedLines);
});
