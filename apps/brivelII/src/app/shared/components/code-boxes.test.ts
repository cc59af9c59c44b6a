/*
 * Drives the component class without rendering it, by calling its input handler directly and
 * moving a fake clock past the delay.
 */
import { ElementRef } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { expect, it, vi } from 'vitest';
import { CodeBoxesComponent } from './code-boxes.component';

it('emits a code that the device filled in only while it is complete and the page still exists', () => {
  vi.useFakeTimers();
  const host = document.createElement('div');
  TestBed.configureTestingModule({ providers: [{ provide: ElementRef, useValue: new ElementRef(host) }] });
  const boxes = TestBed.runInInjectionContext(() => new CodeBoxesComponent());
  const handed = vi.spyOn(boxes.codeCompleted, 'emit');
  const type = (value: string) => boxes['handleInput']({ target: { value } } as unknown as Event, 0);

  type('12345');
  // Clearing the field before the clock moves must cancel the waiting code.
  type('');
  vi.advanceTimersByTime(1000);
  expect(handed).not.toHaveBeenCalled();
  type('12345');
  vi.advanceTimersByTime(1000);
  expect(handed).toHaveBeenCalledExactlyOnceWith('12345');
  // This code is still waiting when the reset destroys the injector, so its timer has to cope with
  // a destroyed component.
  type('54321');
  TestBed.resetTestingModule();
  expect(() => vi.advanceTimersByTime(1000)).not.toThrow();
  vi.useRealTimers();
});
