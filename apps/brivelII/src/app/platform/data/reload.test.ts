/*
 * Sends cancelable beforeunload events to the page guard, with a child injector in the role of the
 * screen.
 */
import { createEnvironmentInjector, EnvironmentInjector, runInInjectionContext } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { expect, it } from 'vitest';
import { guardScreen } from './reload';

it('holds up a reload only while a screen is there that has something to lose', () => {
  const screen = createEnvironmentInjector([], TestBed.inject(EnvironmentInjector));
  let hasUnsaved = false;
  runInInjectionContext(screen, () => guardScreen(() => hasUnsaved));
  // dispatchEvent returns false once a listener has called preventDefault, so the negation gives
  // true when the guard objects.
  const isAsked = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }));
  expect(isAsked()).toBe(false);
  hasUnsaved = true;
  expect(isAsked()).toBe(true);
  screen.destroy();
  expect(isAsked()).toBe(false);
});
