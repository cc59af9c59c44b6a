import type { Contact } from '@common/wire/contacts';
import type { VimblyTeamsheetPerson } from '@common/wire/vimbly';

/** Stored as the position of staff whose role isn't shown on the design. */
export const HIDDEN_POSITION = '!hidden';

export const fullNameOf = ({ fullName, firstName, lastName }: VimblyTeamsheetPerson): string =>
  fullName?.trim() || [firstName, lastName].filter(Boolean).join(' ');

/**
 * Changes a person's name. The last word becomes the surname, unless the name is unchanged, so that "van der Berg"
 * stays intact.
 */
export function renamePerson(person: VimblyTeamsheetPerson, typedName: string): VimblyTeamsheetPerson {
  const fullName = typedName.trim().replace(/\s+/g, ' ');
  const isUnchanged = fullName === fullNameOf(person);
  if (isUnchanged) return { ...person, fullName };

  const words = fullName.split(' ');
  const lastName = words.at(-1) ?? '';
  const firstName = words.slice(0, -1).join(' ');
  return { ...person, fullName, firstName, lastName };
}

/** A person on a design, or in the squad on the club's website. */
export type DesignPerson = Partial<VimblyTeamsheetPerson> & {
  useProfileImage?: boolean;
  canMessage?: boolean;
};

/** The result of the form for a player. */
export type PlayerResult =
  { added: Contact | VimblyTeamsheetPerson } | { updated: DesignPerson } | { deleted: true };

export interface OrganisedTeamsheet {
  teamsheet: VimblyTeamsheetPerson[];
  subStaff: VimblyTeamsheetPerson[];
  staffHeading: string;
}
