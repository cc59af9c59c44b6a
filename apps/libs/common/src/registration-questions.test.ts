import { checkForWelcomeLabels, selectedChoices, splitAnswer } from '@common/registration-options';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { RegistrationAnswer, RegistrationOption } from '@common/wire/registration';
import { expect, it } from 'vitest';
import {
  checkPhoto,
  filterQuestions,
  hasMedicalInfo,
  needsAnswer,
  registeredSectionIds,
} from './registration-questions';
import { DAY_MS } from './time';

const question = (more: object = {}, clubOption: object = {}) =>
  ({
    tag: 'About you',
    title: 'How?',
    type: 'TEXT',
    newRegistrations: false,
    value: null,
    ...more,
    clubOption: { deleted: -1, isLive: true, ageGroup: 'ALL', contactLabelIds: null, ...clubOption },
  }) as RegistrationOption;

const choices = { options: ['Asthma', 'Diabetes', 'None'] };
type Case = [string, object, Partial<RegistrationAnswer>, boolean];
it.each<Case>([
  ['TEXT', {}, { textValue: ' none ' }, false],
  ['TEXT', {}, { textValue: 'N.A' }, false],
  ['TEXT', {}, { textValue: 'x' }, false],
  ...['None.', 'Ninguna', 'nada ', 'Ninguna alergia.', 'No known allergies'].map((textValue): Case => [
    'LONG_TEXT',
    {},
    { textValue },
    false,
  ]),
  ['LONG_TEXT', {}, { textValue: 'asthma' }, true],
  ['MULTInMULTIANSWER', choices, { textValue: 'Asthma,None' }, true],
  ['MULTInMULTIANSWER', choices, { textValue: 'None' }, false],
  ['MULTInSINGLEANSWER', { optionValues: 'Yes, No' }, { textValue: 'No' }, false],
  ['MULTInSINGLEANSWER', { optionValues: 'Yes' }, { textValue: 'Yes' }, true],
  ['MULTInSINGLEANSWER', { options: ['Asthma', 'None of these'] }, { textValue: 'None' }, false],
  ['DECLARATION', {}, { booleanValue: true, userValue: 7 }, true],
  ['BOOLEAN', {}, { booleanValue: false }, false],
])('%s %o answered %o is medical: %s', (type, more, answer, medical) => {
  expect(hasMedicalInfo(question({ type, ...more }), answer as RegistrationAnswer)).toBe(medical);
});

it.each<[string, Partial<RegistrationAnswer> | null, boolean]>([
  ['BOOLEAN', null, false],
  ['BOOLEAN', { booleanValue: false }, true],
  ['DECLARATION', { booleanValue: false, userValue: 0 }, true],
  ['DECLARATION', { booleanValue: true, userValue: 7 }, false],
  ['TEXT', { textValue: ' No ' }, true],
  ['MULTInSINGLEANSWER', { textValue: 'Not in the newspaper' }, false],
])('%s answered %o refuses photos: %s', (type, answer, refuses) => {
  expect(checkPhoto(question({ type }), answer as RegistrationAnswer | null)).toBe(refuses);
});

it.each<[string, Partial<RegistrationAnswer> | null, boolean, boolean]>([
  ['TEXT', null, false, true],
  ['TEXT', { textValue: '' }, false, false],
  ['TEXT', { textValue: '' }, true, true],
  ['TEXT', { textValue: 'Jo' }, true, false],
  ['BOOLEAN', { booleanValue: false }, true, false],
  ['STATEMENT', null, true, false],
  // In these cases, the club has changed the type of the question since it was answered.
  ['TEXT', { booleanValue: true }, false, true],
  ['DECLARATION', { textValue: 'Jo' }, false, true],
])('%s with %o, required %s, still needs an answer: %s', (type, value, required, open) => {
  expect(needsAnswer(question({ type, value }, { required }))).toBe(open);
});

it('finds only whole choices, even if they contain commas', () => {
  const offered = ['Yes', 'Yes, sometimes', 'Tea, cake'];
  expect(selectedChoices('Yes, sometimes', offered)).toEqual(['Yes, sometimes']);
  expect(selectedChoices('Tea, cake,Yes', offered)).toEqual(['Yes', 'Tea, cake']);
});

it('keeps a medical condition after the club has reworded that choice', () => {
  const type = 'MULTInMULTIANSWER';
  const asked = question({ type, options: ['Asthma', 'Epilepsy or seizures', 'None'] });
  expect(splitAnswer('Asthma,Epilepsy', asked.options!)).toEqual(['Asthma', 'Epilepsy']);
  expect(hasMedicalInfo(asked, { textValue: 'Epilepsy' } as RegistrationAnswer)).toBe(true);
  expect(hasMedicalInfo(asked, { textValue: 'None' } as RegistrationAnswer)).toBe(false);
});

it('asks only the people whom a question concerns', () => {
  const limited = question({ title: 'limited' }, { contactLabelIds: [5] });
  const adults = question({ title: 'adults' }, { ageGroup: 'ADULTS' });
  const fresh = question({ title: 'new', newRegistrations: undefined });
  const all = [
    limited,
    adults,
    fresh,
    question({ tag: 'Privacy notice' }),
    question({ title: 'off' }, { isLive: false }),
  ];
  const titles = (filter: Parameters<typeof filterQuestions>[1]) =>
    filterQuestions(all, { live: true, ...filter }).map(({ title }) => title);
  expect(titles({ ageGroup: 'JUNIORS', sections: [] })).toEqual(['new']);
  expect(titles({ ageGroup: 'ADULTS', sections: [5] })).toEqual(['limited', 'adults', 'new']);
  const since = (days: number) => ({
    dob: null,
    address: { createdTimestamp: Date.now() - days * DAY_MS } as Contact['address'],
  });
  expect(titles({ ageGroup: 'JUNIORS', sections: [], answering: since(89) })).toEqual(['new']);
  expect(titles({ ageGroup: 'JUNIORS', sections: [], answering: since(91) })).toEqual([]);

  const labels = [{ contactLabelId: 8, deletedDate: -1, parentSectionContactLabelId: 5 }] as ContactLabel[];
  const addressLabels = [{ contactLabelId: 8, deletedTimestamp: -1 }] as Contact['addressLabels'];
  expect(registeredSectionIds({ addressLabels }, all, labels)).toEqual([5]);
  expect(registeredSectionIds({ addressLabels }, [adults], labels)).toEqual([]);
});

it('uses the welcome email of the nearest section if a group has none', () => {
  const labels = [
    { contactLabelId: 1, registrationSettings: { welcomeLive: true } },
    { contactLabelId: 2, registrationSettings: { welcomeLive: false } },
    { contactLabelId: 3, registrationSettings: { welcomeLive: true } },
  ];
  const group = (parentSubSectionContactLabelId: number, welcomeLive = false) => ({
    parentSectionContactLabelId: 1,
    parentSubSectionContactLabelId,
    registrationSettings: { welcomeLive },
  });
  expect(checkForWelcomeLabels(group(3), labels)).toBe(3);
  expect(checkForWelcomeLabels(group(2), labels)).toBe(1);
  expect(checkForWelcomeLabels(group(3, true), labels)).toBeUndefined();
  expect(checkForWelcomeLabels(group(2), labels.slice(1, 2))).toBeUndefined();
});
