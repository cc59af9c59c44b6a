import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ModalService } from '@app/shared/modal.service';
import { UserCheckService } from '@app/sign-up/data/user-check.service';
import { stays, userCheck } from '@app/sign-up/sign-up.screens';
import { ageOf, fullName, isAdult } from '@common/members';
import type { OpenClub, RegistrationPerson } from '@common/wire/registration';
import type { CodeProof } from '@common/wire/sign-up';

export const unreached = { email: '', mobileNumber: '', mobileObj: {} };

/** Asks people who already have an account to prove that it is theirs. */
@Injectable({ providedIn: 'root' })
export class ProvePersonService {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly users = inject(UserCheckService);

  /** Adds the proven account to the person. Returns undefined if they couldn't prove it. */
  async prove(person: RegistrationPerson, club: OpenClub): Promise<RegistrationPerson | undefined> {
    if (!person.email && !person.mobileNumber) return person;
    const found = await this.check(person, club).catch(() => undefined);
    if (!found?.userAccountId) return found && person;
    return { ...person, userAccountId: found.userAccountId, userHash: found.userHash };
  }

  /**
   * Finds the person's account. `by` tells whether it was found by their phone number or email address. The result is
   * an empty object if they have no account.
   */
  async check(
    { mobileObj, email }: RegistrationPerson,
    { addressBookId }: OpenClub,
  ): Promise<(Partial<CodeProof> & { by?: 'mobile' | 'email' }) | undefined> {
    const inputs = { mobileNumberObj: mobileObj, email, addressBookId, sendSMS: true };
    const found = await this.modals.open(userCheck, inputs, stays);
    if (found?.result === 'newUser') return {};
    // The request got no answer, so the code may still be right.
    if (found?.result === 'notValid' && found.unanswered) {
      throw new RequestError(this.language.text('signUp.noAnswer'));
    }
    if (found?.result !== 'existingUser') return undefined;

    const { userAccountId, userHash, firstName, lastName, by } = found;
    return { userAccountId, userHash, firstName, lastName, by };
  }

  /**
   * Asks whether the person is the owner of the account that was found by their phone number or email address. Returns
   * undefined if they cancel.
   */
  async isThem(
    { firstName: name }: Pick<RegistrationPerson, 'firstName'>,
    owner: Parameters<typeof fullName>[0],
  ): Promise<boolean | undefined> {
    const text = (part: string) =>
      this.language.text(`createProfilePage.owner.${part}`, { name, owner: fullName(owner) });
    const way = await this.alerts.ask(text('header'), text('message'), {
      cancel: '',
      other: text('other'),
      own: text('own'),
    });
    return way && way === 'own';
  }

  /** Asks whether a player is the same person as the guardian with this name. Returns undefined if they cancel. */
  async isOne({ fullName: name }: Pick<RegistrationPerson, 'fullName'>): Promise<boolean | undefined> {
    const text = (part: string) => this.language.text(`createProfilePage.playsToo.${part}`, { name });
    const way = await this.alerts.ask(text('header'), text('message'), {
      cancel: '',
      other: text('other'),
      own: text('own'),
    });
    return way && way === 'own';
  }

  /**
   * Asks whether to create a new account for a child, because nobody has the code for the existing one. The child's own
   * login won't open the new account.
   */
  async goesWithout({ firstName: name }: Pick<RegistrationPerson, 'firstName'>): Promise<boolean> {
    const text = (part: string) => this.language.text(`createProfilePage.noCode.${part}`, { name });
    return this.alerts.confirm(text('header'), text('message'), text('without'), text('back'));
  }

  /**
   * If a child's phone number or email address already belongs to an account, asks whose account that is. A parent's
   * account must not become the child's. Returns undefined if the person cancels.
   */
  async withOwnContact(child: RegistrationPerson): Promise<RegistrationPerson | undefined> {
    const { mobileNumber, email, firstName } = child;
    if (!mobileNumber && !email) return child;

    // If this request fails, the check that follows will show the error.
    const found = await this.users.find({ mobileNumber, email }).catch(() => undefined);
    if (!found?.userAccountId) return child;

    const text = (part: string) => this.language.text(`createProfilePage.known.${part}`, { name: firstName });
    const whose = await this.alerts.ask(text('header'), text('message'), {
      cancel: '',
      other: text('other'),
      own: text('own'),
    });
    if (whose === 'own') return child;
    return whose === 'other' ? { ...child, ...unreached } : undefined;
  }
}

export const isJunior = ({ dateOfBirth }: RegistrationPerson) => !isAdult(ageOf(dateOfBirth));

/** Whether two entries are the same person. They need the same name, and the same phone number or email address. */
export function isSame(one: RegistrationPerson, other: RegistrationPerson): boolean {
  return (
    isNamesake(one, other) &&
    (['mobileNumber', 'email'] as const).some((name) => one[name] && one[name] === other[name])
  );
}

export function isNamesake(one: RegistrationPerson, other: RegistrationPerson): boolean {
  const name = ({ fullName }: RegistrationPerson) => fullName.trim().toLowerCase();
  return name(one) === name(other);
}

/**
 * Removes contact details that somebody earlier in the list already has, because each can belong to only one account.
 */
export const ownContacts =
  (family: readonly RegistrationPerson[]) =>
  (person: RegistrationPerson): RegistrationPerson => {
    const before = family.slice(0, family.indexOf(person));
    const isTaken = (name: 'email' | 'mobileNumber') =>
      !!person[name] && before.some((other) => other[name] === person[name]);
    return {
      ...person,
      ...(isTaken('email') && { email: '' }),
      ...(isTaken('mobileNumber') && { mobileNumber: '', mobileObj: {} }),
    };
  };

/** Adds the sections of the chosen teams if they are offered, too. Some clubs have this setting. */
export function withParentSections(
  chosen: readonly number[],
  offered: readonly { contactLabelId: number; displayTeam?: boolean; parentContactLabelId?: number }[],
): number[] {
  const ids = [...chosen];
  for (const id of ids) {
    const label = offered.find(({ contactLabelId }) => contactLabelId === id);
    const parent = label?.displayTeam ? label.parentContactLabelId : undefined;
    const isOffered = offered.some(({ contactLabelId }) => contactLabelId === parent);
    if (parent && isOffered && !ids.includes(parent)) {
      ids.push(parent);
    }
  }
  return ids;
}

/** The index of the first person who is entered twice, or -1. */
export function containsDuplicates(
  people: readonly Pick<RegistrationPerson, 'fullName' | 'dateOfBirth'>[],
): number {
  const seen = new Set<string>();
  return people.findIndex(({ fullName, dateOfBirth }) => {
    const key = `${fullName.trim().toLowerCase()} ${dateOfBirth}`;
    const isKnown = seen.has(key);
    seen.add(key);
    return isKnown;
  });
}
