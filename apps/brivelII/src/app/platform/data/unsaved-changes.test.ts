import {
  createEnvironmentInjector,
  ElementRef,
  EnvironmentInjector,
  runInInjectionContext,
} from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { beforeEach, expect, it, vi } from 'vitest';
import type * as Reload from './unsaved-changes';

let { ignoreUnsavedChanges, guardUnsavedChanges, isWritingElsewhere } = {} as typeof Reload;
// An earlier test may have had the app start anew at once, which asks nobody any more.
beforeEach(async () => {
  vi.resetModules();
  ({ ignoreUnsavedChanges, guardUnsavedChanges, isWritingElsewhere } = await import('./unsaved-changes'));
});

it('holds up a reload only while a screen is there that has something to lose', () => {
  const screen = createEnvironmentInjector([], TestBed.inject(EnvironmentInjector));
  let hasUnsaved = false;
  runInInjectionContext(screen, () => guardUnsavedChanges(() => hasUnsaved));
  const isAsked = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }));
  expect(isAsked()).toBe(false);
  hasUnsaved = true;
  expect(isAsked()).toBe(true);
  screen.destroy();
  expect(isAsked()).toBe(false);
});

it('asks nobody again about a page that they have left, until they are back there', () => {
  const [host, page] = [document.createElement('div'), {}];
  const providers = [{ provide: ElementRef, useValue: new ElementRef(host) }];
  const screen = createEnvironmentInjector(providers, TestBed.inject(EnvironmentInjector));
  runInInjectionContext(screen, () => guardUnsavedChanges(() => true, page));
  const isAsked = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }));
  host.className = 'ion-page-hidden';
  expect(isAsked()).toBe(true);
  ignoreUnsavedChanges(page);
  expect(isAsked()).toBe(false);
  host.className = '';
  expect(isAsked()).toBe(true);
  screen.destroy();
});

it('asks the other tabs whether somebody is writing there, and answers them', async () => {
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
  expect(await isWritingElsewhere()).toBe(false);
  isWriting = true;
  expect(await isWritingElsewhere()).toBe(true);

  heard.length = 0;
  hasUnsaved = true;
  other.postMessage('ask');
  await vi.waitFor(() => expect(heard).toEqual(['yes']));
  other.close();
  screen.destroy();
});
