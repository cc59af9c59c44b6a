/*
 * Checks the exact fields, including their order, for four combinations of step and person.
 */
import { expect, it } from 'vitest';
import { explainedFieldsOnStep } from './explained';

// The flags are `isGuardian`, `isDependant` and `postcodeRequired`. The guardian on slide 1
// expects 'address' even though a postcode is required.
it.each([
  ['a player', [1, false, false, true], ['gender', 'dob', 'occupation', 'postcode', 'section']],
  ['a guardian', [1, true, false, true], ['occupation', 'relation', 'address']],
  ['the child of a guardian', [2, true, false, false], ['name', 'phone', 'email']],
  ['the guardian of a junior', [2, true, true, false], ['name', 'phone', 'email', 'occupation', 'relation']],
] as const)('explains the fields for %s', (_, [slide, isGuardian, isDependant, postcode], expected) => {
  expect(explainedFieldsOnStep(slide, isGuardian, isDependant, postcode)).toEqual(expected);
});
