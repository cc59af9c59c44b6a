import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ModalService } from '@app/shared/modal.service';
import { UserCheckService } from '@app/sign-up/data/user-check.service';
import { noBackdropDismiss, userCheck } from '@app/sign-up/sign-up.screens';
import { ageOf, fullName, isAdult } from '@common/members';
import type { OpenClub, RegistrationPerson } from '@common/wire/registration';
import type { CodeProof } from '@common/wire/sign-up';

export const NO_CONTACT_DETAILS = { email: '', mobileNumber: '', mobileObj: {} };
export type ContactField = 'mobileNumber' | 'email';
export const CONTACT_FIELDS: readonly ContactField[] = ['mobileNumber', 'email'];

/** Asks people who already have an account to prove that it is theirs. */
@Service()
export class ProvePersonService {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly users = inject(UserCheckService);

  /** If the person has an account, adds it to their entry. Returns undefined if they couldn't prove that it is theirs. */
  async proveAccount(person: RegistrationPerson, club: OpenClub): Promise<RegistrationPerson | undefined> {
    const hasContactDetails = !!person.email || !!person.mobileNumber;
    if (!hasContactDetails) return person;

    const account = await this.findAndProveAccount(person, club).catch(() => undefined);
    if (!account) return undefined;
    if (!account.userAccountId) return person;
    return { ...person, userAccountId: account.userAccountId, userHash: account.userHash };
  }

  /**
   * Finds the person's account, and asks for a code to prove that it is theirs. Returns an empty object if they have no
   * account, and undefined if they couldn't prove it. `by` tells how the account was found.
   */
  async findAndProveAccount(
    { mobileObj, email }: RegistrationPerson,
    { addressBookId }: OpenClub,
  ): Promise<(Partial<CodeProof> & { by?: 'mobile' | 'email' }) | undefined> {
    const inputs = { mobileNumberObj: mobileObj, email, addressBookId, sendSMS: true };
    const check = await this.modals.open(userCheck, inputs, noBackdropDismiss);
    if (check?.result === 'newUser') return {};
    // The request got no answer, so the code may still be right.
    if (check?.result === 'notValid' && check.unanswered) {
      throw new RequestError(this.language.text('signUp.noAnswer'));
    }
    if (check?.result !== 'existingUser') return undefined;

    const { userAccountId, userHash, firstName, lastName, by } = check;
    return { userAccountId, userHash, firstName, lastName, by };
  }

  /**
   * Asks whether the person is the owner of the account that was found by their phone number or email address. Returns
   * undefined if they cancel.
   */
  async askIfAccountOwner(
    { firstName: name }: Pick<RegistrationPerson, 'firstName'>,
    accountOwner: Parameters<typeof fullName>[0],
  ): Promise<boolean | undefined> {
    const names = { name, owner: fullName(accountOwner) };
    const answer = await this.askOwnOrOther('createProfilePage.owner', names);
    return answer ? answer === 'own' : undefined;
  }

  /** Asks whether a player is the same person as the guardian with this name. Returns undefined if they cancel. */
  async askIfGuardianPlays({
    fullName: name,
  }: Pick<RegistrationPerson, 'fullName'>): Promise<boolean | undefined> {
    const answer = await this.askOwnOrOther('createProfilePage.playsToo', { name });
    return answer ? answer === 'own' : undefined;
  }

  /** Asks a question with two answers. The texts for the question and for both answers have the same beginning. */
  private askOwnOrOther(
    textPrefix: string,
    names: Record<string, string>,
  ): Promise<'own' | 'other' | undefined> {
    const text = (part: string) => this.language.text(`${textPrefix}.${part}`, names);
    const buttons = { cancel: '', other: text('other'), own: text('own') };
    return this.alerts.ask(text('header'), text('message'), buttons);
  }

  /**
   * Asks whether to create a new account for a child, because nobody has the code for the existing one. The child's own
   * login won't open the new account.
   */
  async confirmNewAccount({ firstName: name }: Pick<RegistrationPerson, 'firstName'>): Promise<boolean> {
    const text = (part: string) => this.language.text(`createProfilePage.noCode.${part}`, { name });
    return this.alerts.confirm(text('header'), text('message'), text('without'), text('back'));
  }

  /**
   * If a child's phone number or email address already belongs to an account, asks whose account that is. A parent's
   * account must not become the child's. Returns undefined if the person cancels.
   */
  async askWhoseContactDetails(child: RegistrationPerson): Promise<RegistrationPerson | undefined> {
    const { mobileNumber, email, firstName } = child;
    if (!mobileNumber && !email) return child;

    // If this request fails, the check that follows will show the error.
    const account = await this.users.findAccount({ mobileNumber, email }).catch(() => undefined);
    if (!account?.userAccountId) return child;

    const accountOwner = await this.askOwnOrOther('createProfilePage.known', { name: firstName });
    if (!accountOwner) return undefined;
    return accountOwner === 'own' ? child : { ...child, ...NO_CONTACT_DETAILS };
  }
}

export const isJunior = ({ dateOfBirth }: RegistrationPerson) => !isAdult(ageOf(dateOfBirth));

/** Whether two entries are the same person. They need the same name, and the same phone number or email address. */
export function isSamePerson(person: RegistrationPerson, other: RegistrationPerson): boolean {
  const hasSamePhone = !!person.mobileNumber && person.mobileNumber === other.mobileNumber;
  const hasSameEmail = !!person.email && person.email === other.email;
  return hasSameName(person, other) && (hasSamePhone || hasSameEmail);
}

export function hasSameName(person: RegistrationPerson, other: RegistrationPerson): boolean {
  const comparableName = ({ fullName }: RegistrationPerson) => fullName.trim().toLowerCase();
  return comparableName(person) === comparableName(other);
}

/** Returns a copy of the person that has only the wanted contact details. */
export function filterContactDetails(
  person: RegistrationPerson,
  isWanted: (field: ContactField) => boolean,
): RegistrationPerson {
  const filteredPerson = { ...person };
  if (!isWanted('email')) {
    filteredPerson.email = '';
  }
  if (!isWanted('mobileNumber')) {
    filteredPerson.mobileNumber = '';
    filteredPerson.mobileObj = {};
  }
  return filteredPerson;
}

/**
 * Removes contact details that somebody earlier in the list already has, because each can belong to only one account.
 */
export function withoutSharedContactDetails(
  person: RegistrationPerson,
  family: readonly RegistrationPerson[],
): RegistrationPerson {
  const previousPeople = family.slice(0, family.indexOf(person));
  return filterContactDetails(person, (field) => {
    const isTaken = !!person[field] && previousPeople.some((other) => other[field] === person[field]);
    return !isTaken;
  });
}

/** Adds the sections of the chosen teams if people can choose them, too. Some clubs have this setting. */
export function addSelectableSections(
  chosenIds: readonly number[],
  groups: readonly { contactLabelId: number; displayTeam?: boolean; parentContactLabelId?: number }[],
): number[] {
  const groupIds = new Set(chosenIds);
  // The loop also visits the sections that it adds.
  for (const id of groupIds) {
    const group = groups.find(({ contactLabelId }) => contactLabelId === id);
    const sectionId = group?.displayTeam ? group.parentContactLabelId : undefined;
    const isSelectable = groups.some(({ contactLabelId }) => contactLabelId === sectionId);
    if (sectionId && isSelectable) {
      groupIds.add(sectionId);
    }
  }
  return [...groupIds];
}

/** The index of the first person who is entered twice, or -1. */
export function containsDuplicates(
  people: readonly Pick<RegistrationPerson, 'fullName' | 'dateOfBirth'>[],
): number {
  const previousPeople = new Set<string>();
  return people.findIndex(({ fullName, dateOfBirth }) => {
    const nameAndBirthday = `${fullName.trim().toLowerCase()} ${dateOfBirth}`;
    const isDuplicate = previousPeople.has(nameAndBirthday);
    previousPeople.add(nameAndBirthday);
    return isDuplicate;
  });
}
