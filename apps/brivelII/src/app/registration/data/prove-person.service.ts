import { inject, Injectable } from '@angular/core';
import { ModalService } from '@app/shared/modal.service';
import { stays, userCheck } from '@app/sign-up/sign-up.screens';
import type { RegistrationPerson } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';

/** Whoever has an account already shows that it is theirs. */
@Injectable({ providedIn: 'root' })
export class ProvePersonService {
  private readonly modals = inject(ModalService);

  /** With the account that they proved; nothing when they didn't. */
  async prove(
    person: RegistrationPerson,
    { addressBookId }: ClubRecord,
  ): Promise<RegistrationPerson | undefined> {
    const { mobileObj, email, mobileNumber } = person;
    if (!email && !mobileNumber) return person;
    const inputs = { mobileNumberObj: mobileObj, email, addressBookId, sendSMS: true };
    const found = await this.modals.open(userCheck, inputs, stays);
    if (found?.result === 'newUser') return person;
    if (found?.result !== 'existingUser') return undefined;
    return { ...person, userAccountId: found.userAccountId, userHash: found.userHash };
  }
}

/** In clubs where a team brings its section with it: the chosen groups, and all above them that are offered. */
export function withParentSections(
  chosen: readonly number[],
  offered: readonly { contactLabelId: number; displayTeam?: boolean; parentContactLabelId?: number }[],
): number[] {
  const ids = [...chosen];
  for (const id of ids) {
    const label = offered.find(({ contactLabelId }) => contactLabelId === id);
    const parent = label?.displayTeam ? label.parentContactLabelId : undefined;
    const isOffered = offered.some(({ contactLabelId }) => contactLabelId === parent);
    if (parent && isOffered && !ids.includes(parent)) ids.push(parent);
  }
  return ids;
}

/** The place of the first person who is entered twice, or -1. */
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
