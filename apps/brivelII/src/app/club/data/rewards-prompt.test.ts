/*
 * Runs the invitation check against fake services, to prove that the page's visibility is read
 * after the last wait and not at the start. The test controls that wait through the record of the
 * earlier invitation.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { OpenRewardsService } from '@app/fundraising/data/open-rewards.service';
import { RewardsService } from '@app/fundraising/data/rewards.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { ModalService } from '@app/shared/modal.service';
import type { ClubRecord } from '@common/wire/session';
import type { UserAction } from '@common/wire/sign-up';
import { Platform } from '@ionic/angular/platform';
import { BehaviorSubject, of } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { RewardsPromptService } from './rewards-prompt.service';

const scheme = { live: true, fundraisingDate: 1, boostStartDate: 1 };
const club = { club: 'reeds', partnerData: { brivelKindred: scheme } } as ClubRecord;

it('shows no invitation if the person has left the club’s page in the meantime', async () => {
  // Undefined means that the answer is still loading, so the check has to wait for the next value.
  const seen = new BehaviorSubject<UserAction | false | undefined>(undefined);
  const open = vi.fn();
  const stands = (provide: unknown, useValue: unknown) => ({ provide, useValue });
  // These answers pass all earlier conditions, such as the phone, the registration long ago and no
  // use of rewards. Only visibility can then prevent the invitation.
  TestBed.configureTestingModule({
    providers: [
      stands(AddressBookService, { getMissingContact: async () => [{ userAccountId: 1, registered: 1 }] }),
      stands(ModalService, { open }),
      stands(OpenRewardsService, {}),
      stands(Platform, { is: () => true }),
      stands(RewardsService, { getKindredUser: () => of({}) }),
      stands(UserAccountService, { getCurrentUser: () => ({ userAccountId: 1 }) }),
      stands(UserActionService, { hasAction: () => seen, record: vi.fn() }),
    ],
  });
  const prompt = TestBed.inject(RewardsPromptService);
  let isInSight = true;
  // Not awaited yet, because the check cannot finish before `seen` has a value.
  const asked = prompt.checkRewards(club, () => isInSight);
  isInSight = false;
  seen.next(false);
  await asked;
  expect(open).not.toHaveBeenCalled();

  isInSight = true;
  // `seen` still holds false, so this call needs no new value. The single opening counted below
  // covers both calls.
  await prompt.checkRewards(club, () => isInSight);
  expect(open).toHaveBeenCalledOnce();
});
