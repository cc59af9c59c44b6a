/*
 * Checks `cleanExercises` with JSON text going in and, for a list, JSON text coming out.
 */
import { expect, it } from 'vitest';
import { cleanExercises } from './clean-records';

it('removes the markup from a list of exercises, and leaves everything else as it was', () => {
  const records = [
    {
      title: ' <b>Passing</b>',
      description: '<p>Pass in pairs.</p>\r\n<p>Two  touches&nbsp;onlyThen run</p><br',
      coachingPoints: 'FA and UEFA: keep theBall',
      html: '<b>stays</b>',
      minutes: 10,
    },
    { title: null },
  ];
  // The unclosed "<br" at the end goes too. "pairs." and "Two" are joined once the line break is
  // removed, then parted before the capital, while "UEFA" stays whole.
  expect(JSON.parse(cleanExercises(JSON.stringify(records)) ?? '')).toEqual([
    {
      title: 'Passing',
      description: 'Pass in pairs. Two touchesonly Then run',
      coachingPoints: 'FA and UEFA: keep the Ball',
      html: '<b>stays</b>',
      minutes: 10,
    },
    { title: null },
  ]);
});

// The first text is valid JSON but no list; the second can't be parsed.
it.each(['{"title":"a"}', 'title', ''])('refuses a file that contains %s', (json) => {
  expect(cleanExercises(json)).toBeUndefined();
});
