import type { Contact } from '@common/wire/contacts';
import type { VimblyTeamsheetPerson } from '@common/wire/vimbly';

export const fullNameOf = ({ fullName, firstName, lastName }: VimblyTeamsheetPerson): string =>
  fullName?.trim() || [firstName, lastName].filter(Boolean).join(' ');

/** The last word is the surname. Only a name that was written as one text is taken apart: "van der Berg" stays. */
export function withName(person: VimblyTeamsheetPerson, text: string): VimblyTeamsheetPerson {
  const fullName = text.trim().replace(/\s+/g, ' ');
  if (fullName === fullNameOf(person)) return { ...person, fullName };
  const words = fullName.split(' ');
  const lastName = words.pop() ?? '';
  return { ...person, fullName, firstName: words.join(' '), lastName };
}

/** Somebody on a design, or in the squad of the club's website. */
export type DesignPerson = Partial<VimblyTeamsheetPerson> & {
  useProfileImage?: boolean;
  canMessage?: boolean;
};

export type PlayerResult =
  { added: Contact | VimblyTeamsheetPerson } | { updated: DesignPerson } | { deleted: true };

export interface OrganisedTeamsheet {
  teamsheet: VimblyTeamsheetPerson[];
  subStaff: VimblyTeamsheetPerson[];
  staffHeading: string;
}
