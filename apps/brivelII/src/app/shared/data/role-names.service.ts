import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { type RoleWords, roleInTeam } from '@common/role-in-team';
import type { Contact, ContactLabel } from '@common/wire/contacts';

/** The standard roles, which are translated. Other roles have the name that the club gave them. */
const usual = ['Player', 'Manager', 'Coach', 'Guardian', 'Captain', 'Member', 'Guest', 'GuestPlayer'];

/** Translates the roles of members. */
@Injectable({ providedIn: 'root' })
export class RoleNamesService {
  private readonly language = inject(LanguageService);

  private readonly words: RoleWords = {
    role: (name) => this.nameOf(name),
    family: (relation, names) =>
      this.language.text('roles.family', { relation: this.nameOf(relation), names: this.list(names) }),
    connected: (names) => this.language.text('roles.connected', { names: this.list(names) }),
  };

  /** Translates one role or a list of roles, such as "Player, Coach". */
  nameOf(roles: string): string {
    return roles
      .split(', ')
      .map((role) => {
        const name = role.replace(/\s/g, '');
        const key = `roles.${name}`;
        const text = usual.includes(name) ? this.language.text(key) : role;
        return text === key ? role : text;
      })
      .join(', ');
  }

  /** Describes a member's roles in a team, such as "Coach, Mother of Ann Lee". Returns an empty text for players. */
  inTeam(
    member: Contact,
    label: Pick<ContactLabel, 'contactLabelId'> | undefined,
    members: ReadonlyMap<number, Contact>,
  ): string {
    return roleInTeam(member, label, members, this.words);
  }

  private list(names: string[]): string {
    return new Intl.ListFormat(this.language.locale(), { type: 'conjunction' }).format(names);
  }
}
