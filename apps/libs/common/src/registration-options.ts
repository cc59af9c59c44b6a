import { Environment } from './environment';
import type { ContactLabel } from './wire/contacts';
import type { RegistrationOption } from './wire/registration';
import type { ClubRecord } from './wire/session';

/** The heading of the questions that matter in a medical emergency. */
export const MEDICAL_TAG = 'Medical Information & Consent';

/** Whether this is the product team's own club. Its administrators edit the questions that all clubs can use. */
export function isTemplateClub(club: Pick<ClubRecord, 'voucherCode'>): boolean {
  return !!Environment.templateClub && club.voucherCode === Environment.templateClub;
}

/**
 * Finds the section whose welcome email new members of a group get, if the group has none of its own. Returns the id of
 * this section.
 */
export function checkForWelcomeLabels(
  label: Pick<
    ContactLabel,
    'registrationSettings' | 'parentSectionContactLabelId' | 'parentSubSectionContactLabelId'
  >,
  labels: readonly Pick<ContactLabel, 'contactLabelId' | 'registrationSettings'>[],
): number | undefined {
  const hasOwnWelcomeEmail = !!label.registrationSettings?.welcomeLive;
  if (hasOwnWelcomeEmail) return undefined;

  const labelsWithEmail = labels.filter((other) => other.registrationSettings?.welcomeLive);
  const parentIds = [label.parentSubSectionContactLabelId, label.parentSectionContactLabelId];
  return parentIds.find((id) => labelsWithEmail.some((other) => other.contactLabelId === id));
}

export function choicesOf(question: RegistrationOption): string[] {
  const { options, optionValues = '' } = question;
  if (options?.length) return trimmedTexts(options);

  const separators = [/\r?\n,/, ', ', ','];
  const separator = separators.find((candidate) => optionValues.search(candidate) >= 0) ?? ',';
  return trimmedTexts(optionValues.split(separator));
}

/** Removes spaces around the texts, and leaves out empty texts. */
const trimmedTexts = (texts: readonly string[]): string[] => texts.map((text) => text.trim()).filter(Boolean);

export function selectedChoices(textValue: string, choices: readonly string[]): string[] {
  return separateChoices(textValue, choices).selected;
}

/** All parts of an answer, including choices that the club has removed or reworded since. */
export function splitAnswer(textValue: string, choices: readonly string[]): string[] {
  const { selected, otherTexts } = separateChoices(textValue, choices);
  return [...selected, ...otherTexts];
}

/** Prepares a list for searching: "Tea , cake" becomes ",Tea,cake,". */
function toSearchableList(text: string): string {
  const parts = text.split(',').map((part) => part.trim());
  return `,${parts.join(',')},`;
}

/** Separates the choices in an answer from the rest. Choices may contain commas, so the longest are looked for first. */
function separateChoices(
  textValue: string,
  choices: readonly string[],
): { selected: string[]; otherTexts: string[] } {
  const longestFirst = [...choices].sort((a, b) => b.length - a.length);
  const found = new Set<string>();
  let remainingText = toSearchableList(textValue);

  for (const choice of longestFirst) {
    const searchText = toSearchableList(choice);
    if (remainingText.includes(searchText)) {
      found.add(choice);
      remainingText = remainingText.replace(searchText, ',,');
    }
  }

  return {
    selected: choices.filter((choice) => found.has(choice)),
    otherTexts: trimmedTexts(remainingText.split(',')),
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
