/*
 * Checks when the browser asks before unloading, and how tabs question each other over a
 * `BroadcastChannel`. An injector stands for each open page: guards are registered in its context,
 * and destroying it ends them. The module keeps its state in variables of its own, so a fresh copy
 * is imported before each test.
 */
import {
  createEnvironmentInjector,
  ElementRef,
  EnvironmentInjector,
  runInInjectionContext,
} from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { beforeEach, expect, it, vi } from 'vitest';
import type * as Reload from './unsaved-changes';

let { ignoreUnsavedChanges, guardUnsavedChanges, hasUnsavedChangesInOtherTab } = {} as typeof Reload;
// An earlier test may have called `forceReload()`, after which nobody is asked any more.
beforeEach(async () => {
  vi.resetModules();
  ({ ignoreUnsavedChanges, guardUnsavedChanges, hasUnsavedChangesInOtherTab } =
    await import('./unsaved-changes'));
});

it('asks before a reload only while an open page has unsaved changes', () => {
  const screen = createEnvironmentInjector([], TestBed.inject(EnvironmentInjector));
  let hasUnsaved = false;
  runInInjectionContext(screen, () => guardUnsavedChanges(() => hasUnsaved));
  // `dispatchEvent()` returns false if a listener called `preventDefault()`, which is how the
  // guard makes the browser ask.
  const isAsked = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }));
  expect(isAsked()).toBe(false);
  hasUnsaved = true;
  expect(isAsked()).toBe(true);
  screen.destroy();
  expect(isAsked()).toBe(false);
});

it('does not ask again about a page that the person has left, until they return to it', () => {
  const [host, page] = [document.createElement('div'), {}];
  const providers = [{ provide: ElementRef, useValue: new ElementRef(host) }];
  const screen = createEnvironmentInjector(providers, TestBed.inject(EnvironmentInjector));
  runInInjectionContext(screen, () => guardUnsavedChanges(() => true, page));
  const isAsked = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }));
  // Being hidden isn't enough to silence the guard, because another page may merely lie on top.
  // The page must also have been passed to `ignoreUnsavedChanges()`.
  host.className = 'ion-page-hidden';
  expect(isAsked()).toBe(true);
  ignoreUnsavedChanges(page);
  expect(isAsked()).toBe(false);
  host.className = '';
  expect(isAsked()).toBe(true);
  // Resetting modules doesn't remove this guard. If it stayed, its channel would still answer
  // "yes" in the next test.
  screen.destroy();
});

it('asks the other tabs whether they have unsaved changes, and answers their questions', async () => {
  const screen = createEnvironmentInjector([], TestBed.inject(EnvironmentInjector));
  let hasUnsaved = false;
  runInInjectionContext(screen, () => guardUnsavedChanges(() => hasUnsaved));
  const other = new BroadcastChannel('unsaved');
  const heard: string[] = [];
  let isWriting = false;
  other.onmessage = ({ data }) => {
    heard.push(data);
    if (data === 'ask' && isWriting) {
      other.postMessage('yes');
    }
  };
  // Nobody answers, so this resolves to false only after the timeout of 300 ms.
  expect(await hasUnsavedChangesInOtherTab()).toBe(false);
  isWriting = true;
  expect(await hasUnsavedChangesInOtherTab()).toBe(true);

  // Forgets the two "ask" messages heard so far. A channel doesn't receive its own messages, so
  // only the answer "yes" should arrive next.
  heard.length = 0;
  hasUnsaved = true;
  other.postMessage('ask');
  await vi.waitFor(() => expect(heard).toEqual(['yes']));
  other.close();
  screen.destroy();
});
