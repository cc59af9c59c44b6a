import { TestBed } from '@angular/core/testing';
import { LanguageService } from '@app/platform/data/language.service';
import { provideTranslateService } from '@ngx-translate/core';
import { expect, it } from 'vitest';
import { GeneralUtilsService } from './general-utils.service';

it('formats names and titles', () => {
  TestBed.configureTestingModule({ providers: [provideTranslateService({ lang: 'en' })] });
  const utils = TestBed.inject(GeneralUtilsService);

  expect(
    ['badge', 'badge (1)', 'badge (9)', 'badge(2)'].map((name) => utils.incrementFilename(name)),
  ).toEqual(['badge (1)', 'badge (2)', 'badge (10)', 'badge (3)']);
  expect(utils.toTitleCase('ÉLITE under-12 otters')).toBe('Élite Under-12 Otters');
  expect(utils.toTitleCase(utils.toTitleCase("men's 1sts"))).toBe("Men's 1sts");
  const title = 'A Wet Saturday, and Three Points: The Cup We Hoped For';
  expect(utils.toTitleCase(title.toUpperCase())).toBe(title);
  expect(
    ['AGM 2026', 'saltmarsh FC AND McLean win', 'latest: DBS checks'].map((name) => utils.toTitleCase(name)),
  ).toEqual(['AGM 2026', 'Saltmarsh FC and McLean Win', 'Latest: DBS Checks']);
  expect(utils.camelize('  Play-cricket LEAGUE 2')).toBe('playCricketLeague2');
  expect(utils.isUpperCase('WE WIN 3-0')).toBe(true);
  const teams = ['U12', 'U14', 'U16'].map((name) => ({ name }));
  expect(utils.getTeamsSentence(teams, 'Fixture')).toMatch(/^U12, U14,? and U16$/);
});

it('changes only the first letter of a Spanish title', () => {
  const language = { current: () => 'es' };
  TestBed.configureTestingModule({
    providers: [provideTranslateService(), { provide: LanguageService, useValue: language }],
  });
  const utils = TestBed.inject(GeneralUtilsService);
  expect(utils.toTitleCase('un sábado de lluvia en Sevilla')).toBe('Un sábado de lluvia en Sevilla');
  expect(utils.toTitleCase('TRES PUNTOS DEL FC MAR')).toBe('Tres puntos del FC mar');
});
