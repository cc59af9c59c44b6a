import { inject, Service } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { type RoleWords, roleInTeam } from '@common/role-in-team';
import type { ClubRole, Contact, ContactLabel } from '@common/wire/contacts';

/** The standard roles, which are translated. Other roles have the name that the club gave them. */
const TRANSLATED_ROLES = [
  'Player',
  'Manager',
  'Coach',
  'Guardian',
  'Captain',
  'Member',
  'Guest',
  'GuestPlayer',
];

/** Translates the roles of members. */
@Service()
export class RoleNamesService {
  private readonly language = inject(LanguageService);

  private readonly roleWords: RoleWords = {
    role: (name) => this.translateRoles(name),
    family: (relation, names) =>
      this.language.text('roles.family', {
        relation: this.translateRoles(relation),
        names: this.joinNames(names),
      }),
    connected: (names) => this.language.text('roles.connected', { names: this.joinNames(names) }),
  };

  /** Translates one role or a list of roles, such as "Player, Coach". */
  translateRoles(roles: string): string {
    return roles
      .split(', ')
      .map((role) => this.translateRole(role))
      .join(', ');
  }

  /** The words with which people search for a role. Clubs have other names for their managers, such as "Coach". */
  readonly searchWordsFor = ({ name, isManager }: ClubRole): string => {
    const words = [name, this.translateRoles(name)];
    if (isManager) {
      words.push(this.language.text('roles.words.manager'));
    }
    if (name === 'Guardian') {
      words.push(this.language.text('roles.words.guardian'));
    }
    return words.join(' ');
  };

  /** The letter that marks the managers of a team in lists of members: "C" for a coach, "M" for a manager. */
  readonly managerLetter = (role: string): string => this.translateRole(role).charAt(0);

  private translateRole(role: string): string {
    const name = role.replace(/\s/g, '');
    if (!TRANSLATED_ROLES.includes(name)) return role;

    const key = `roles.${name}`;
    const translation = this.language.text(key);
    const isMissing = translation === key;
    return isMissing ? role : translation;
  }

  /** Describes a member's roles in a team, such as "Coach, Mother of Ann Lee". Returns an empty text for players. */
  describeRolesInTeam(
    member: Contact,
    label: Pick<ContactLabel, 'contactLabelId'> | undefined,
    members: ReadonlyMap<number, Contact>,
  ): string {
    return roleInTeam(member, label, members, this.roleWords);
  }

  private joinNames(names: string[]): string {
    return new Intl.ListFormat(this.language.locale(), { type: 'conjunction' }).format(names);
  }
}
