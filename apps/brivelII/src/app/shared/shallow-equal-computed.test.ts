import { resource, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { expect, it } from 'vitest';
import { keepPreviousValue } from './shallow-equal-computed';

it('keeps the old list while a new one is loading', async () => {
  const person = signal({ name: 'Noor' });
  const answers: ((teams: string[]) => void)[] = [];
  const { teams, shown } = TestBed.runInInjectionContext(() => {
    const teams = resource({
      params: person,
      loader: () => new Promise<string[]>((answer) => answers.push(answer)),
    });
    return { teams, shown: keepPreviousValue(teams.value) };
  });
  TestBed.tick();
  expect(shown()).toBeUndefined();
  answers[0]?.(['Otters']);
  await expect.poll(shown).toEqual(['Otters']);

  person.set({ name: 'Noor' });
  TestBed.tick();
  expect(teams.value()).toBeUndefined();
  expect(shown()).toEqual(['Otters']);
  answers[1]?.([]);
  await expect.poll(shown).toEqual([]);
});
