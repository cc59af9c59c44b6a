import { Environment } from './environment';
import type { ContactLabel } from './wire/contacts';
import type { RegistrationOption } from './wire/registration';
import type { ClubRecord } from './wire/session';

/** The heading of the questions that matter in a medical emergency. */
export const MEDICAL_TAG = 'Medical Information & Consent';

/** Whether this is the product team's own club. Its administrators edit the questions that all clubs can use. */
export const isTemplateClub = ({ voucherCode }: Pick<ClubRecord, 'voucherCode'>): boolean =>
  !!Environment.templateClub && voucherCode === Environment.templateClub;

/** The id of the section whose welcome email new members of a group get, if the group has no welcome email of its own. */
export function checkForWelcomeLabels(
  label: Pick<
    ContactLabel,
    'registrationSettings' | 'parentSectionContactLabelId' | 'parentSubSectionContactLabelId'
  >,
  labels: readonly Pick<ContactLabel, 'contactLabelId' | 'registrationSettings'>[],
): number | undefined {
  if (label.registrationSettings?.welcomeLive) return undefined;
  const above = [label.parentSubSectionContactLabelId, label.parentSectionContactLabelId];
  return above.find((id) =>
    labels.some(
      ({ contactLabelId, registrationSettings }) =>
        contactLabelId === id && registrationSettings?.welcomeLive,
    ),
  );
}

export function choicesOf({ options, optionValues = '' }: RegistrationOption): string[] {
  const parted = [/\r?\n,/, ', ', ','].find((sign) => optionValues.search(sign) >= 0) ?? ',';
  return (options?.length ? options : optionValues.split(parted))
    .map((choice) => choice.trim())
    .filter(Boolean);
}

export function selectedChoices(textValue: string, choices: readonly string[]): string[] {
  return partsOf(textValue, choices).chosen;
}

/** All parts of an answer, including choices that the club has removed or reworded since. */
export function splitAnswer(textValue: string, choices: readonly string[]): string[] {
  const { chosen, left } = partsOf(textValue, choices);
  return [...chosen, ...left];
}

/** Prepares a list for searching: "Tea , cake" becomes ",Tea,cake,". */
const inList = (text: string) =>
  `,${text
    .split(',')
    .map((part) => part.trim())
    .join(',')},`;

/** Separates the choices in an answer from the rest. Choices may contain commas, so the longest are looked for first. */
function partsOf(textValue: string, choices: readonly string[]): { chosen: string[]; left: string[] } {
  let left = inList(textValue);
  const found = [...choices]
    .sort((a, b) => b.length - a.length)
    .filter((choice) => {
      const piece = inList(choice);
      if (!left.includes(piece)) return false;
      left = left.replace(piece, ',,');
      return true;
    });
  return {
    chosen: choices.filter((choice) => found.includes(choice)),
    left: left
      .split(',')
      .map((choice) => choice.trim())
      .filter(Boolean),
  };
}

/** The headings that questions can have. */
export const sectionTags = [
  'General',
  'Member Information',
  MEDICAL_TAG,
  'Ethnicity & Disability',
  'Declarations',
  'U18 Member Consent',
  'Guardian Information',
  'Privacy Notice',
];
