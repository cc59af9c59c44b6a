import { Environment } from './environment';
import type { ContactLabel } from './wire/contacts';
import type { RegistrationOption } from './wire/registration';
import type { ClubRecord } from './wire/session';

/** The heading of what has to be at hand when somebody is hurt. */
export const MEDICAL_TAG = 'Medical Information & Consent';

/** The club of those who make the product: its administrators keep the questions that all clubs are offered. */
export const isTemplateClub = ({ voucherCode }: Pick<ClubRecord, 'voucherCode'>): boolean =>
  !!Environment.templateClub && voucherCode === Environment.templateClub;

/** Whose welcome e-mail serves a group that sends none of its own: the id of a section above it. */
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

/** The choices of a question, in their order. */
export function choicesOf({ options, optionValues = '' }: RegistrationOption): string[] {
  const parted = [/\r?\n,/, ', ', ','].find((sign) => optionValues.search(sign) >= 0) ?? ',';
  return (options?.length ? options : optionValues.split(parted))
    .map((choice) => choice.trim())
    .filter(Boolean);
}

/** Which choices an answer names. */
export function selectedChoices(textValue: string, choices: readonly string[]): string[] {
  return partsOf(textValue, choices).chosen;
}

/** All that an answer names, also what the club has taken off the choices since, or put into other words. */
export function splitAnswer(textValue: string, choices: readonly string[]): string[] {
  const { chosen, left } = partsOf(textValue, choices);
  return [...chosen, ...left];
}

/** Between commas, without the spaces beside them. */
const inList = (text: string) =>
  `,${text
    .split(',')
    .map((part) => part.trim())
    .join(',')},`;

/** Choices may hold commas, so the longest are looked for first. */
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

/** The headings under which a question can stand. */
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
