import type { RegistrationPerson } from '@common/wire/registration';

export type ProvenAccount = Pick<RegistrationPerson, 'userAccountId' | 'userHash'>;
export type PersonName = Partial<Pick<RegistrationPerson, 'firstName' | 'lastName'>>;
/** An account that was found for somebody, and whether it was found by their phone number or email address. */
export type FoundAccount = ProvenAccount & PersonName & { by?: 'mobile' | 'email' };

/** Questions and messages that appear during the steps. The questions return undefined if the person cancels. */
export interface JoiningQuestions {
  askIfGuardian(): Promise<boolean | undefined>;
  /** If the person already has an account, asks for a code to prove that it is theirs. */
  proveAccount(person: RegistrationPerson): Promise<FoundAccount | undefined>;
  /**
   * Asks whether the person is the owner of an account that has the same phone number or email address, but another
   * name.
   */
  askIfAccountOwner(person: RegistrationPerson, owner: PersonName): Promise<boolean | undefined>;
  /** Asks whether a player and a guardian with the same name are the same person. */
  askIfGuardianPlays(person: RegistrationPerson): Promise<boolean | undefined>;
  /**
   * Throws an error, because the person needs their own phone number or email address. With `mayHaveNone`, it says that
   * the fields can also be left empty.
   */
  throwContactError(person: RegistrationPerson, mayHaveNone?: boolean): never;
  /**
   * If a child's phone number or email address already belongs to an account, asks whose account that is. A parent's
   * account must not become the child's.
   */
  askWhoseContactDetails(child: RegistrationPerson): Promise<RegistrationPerson | undefined>;
  /** Offers the person's children from their other club, except for those whose names are already entered. */
  askForKnownChild(enteredNames: string[]): Promise<Partial<RegistrationPerson> | undefined>;
  /**
   * Whether a code has to be sent to the child's own phone number or email address before their existing account can be
   * used.
   */
  needsCodeForChild(childId: number): Promise<boolean>;
  /** Asks whether to create a new account for the child, because nobody has the code for the existing one. */
  confirmNewAccount(child: RegistrationPerson): Promise<boolean>;
  /** Throws an error, because a person with this name is already entered. */
  throwDuplicateError(name: string): never;
}
