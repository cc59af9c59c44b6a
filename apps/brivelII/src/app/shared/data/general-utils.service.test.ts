import { TestBed } from '@angular/core/testing';
import { provideTranslateService } from '@ngx-translate/core';
import { expect, it } from 'vitest';
import { GeneralUtilsService } from './general-utils.service';

it('rewrites names', () => {
  TestBed.configureTestingModule({ providers: [provideTranslateService({ lang: 'en' })] });
  const utils = TestBed.inject(GeneralUtilsService);

  expect(
    ['badge', 'badge (1)', 'badge (9)', 'badge(2)'].map((name) => utils.incrementFilename(name)),
  ).toEqual(['badge (1)', 'badge (2)', 'badge (10)', 'badge (3)']);
  expect(utils.toTitleCase('ÉLITE under-12 otters')).toBe('Élite Under-12 Otters');
  expect(utils.toTitleCase(utils.toTitleCase("men's 1sts"))).toBe("Men's 1sts");
  expect(utils.camelize('  Play-cricket LEAGUE 2')).toBe('playCricketLeague2');
  expect(utils.isUpperCase('WE WIN 3-0')).toBe(true);
  const teams = ['U12', 'U14', 'U16'].map((name) => ({ name }));
  expect(utils.getTeamsSentence(teams, 'Fixture')).toMatch(/^U12, U14,? and U16$/);
});
