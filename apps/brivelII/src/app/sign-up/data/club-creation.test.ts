import { TestBed } from '@angular/core/testing';
import { UserAccountService } from '@app/session/data/user-account.service';
import { brandPresets } from '@common/branding';
import type { FoundClub } from '@common/wire/sign-up';
import { of } from 'rxjs';
import { afterEach, expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { ClubCreation } from './club-creation.service';
import { ClubSearchService } from './club-search.service';
import { NewClubService } from './new-club.service';

afterEach(() => sessionStorage.clear());

const rovers = (club: string) => ({ club, title: 'Riverside Rovers' }) as FoundClub;

/** The form as it stands after the app was loaded, once it has looked for clubs of the typed name. */
async function load(clubs: FoundClub[]) {
  await signIn('Noor Haddad');
  vi.spyOn(TestBed.inject(ClubSearchService), 'named').mockImplementation(() => of([...clubs]));
  const creation = TestBed.runInInjectionContext(() => new ClubCreation());
  const offered = () => {
    TestBed.tick();
    return creation.clubData().map(({ club }) => club);
  };
  return { creation, offered };
}

it('offers nobody to join the club that they are making, when its answer got lost', async () => {
  const clubs = [rovers('rovers')];
  const { creation, offered } = await load(clubs);
  creation.clubName.set('Riverside Rovers ');
  creation.signUpStep.set(3);
  await vi.waitFor(() => expect(offered()).toEqual(['rovers']));
  vi.spyOn(TestBed.inject(NewClubService), 'create').mockImplementation(async () => {
    clubs.push(rovers('rovers2'));
    throw new Error('No answer');
  });
  await creation.next.run(4, true);
  expect(creation.next.error()).toBeTruthy();
  offered();

  clubs.push({ ...rovers('riverside'), title: 'Riverside Runners' });
  const again = await load(clubs);
  await vi.waitFor(() => expect(again.offered()).toEqual(['rovers', 'riverside']));
});

it('dresses a club whose colours are left for later as the preview showed it', async () => {
  const { creation } = await load([]);
  const account = TestBed.inject(UserAccountService);
  const club = account.clubService.getCurrentClub();
  const saving = vi.fn<UserAccountService['updateClubWS']>(async () => club);
  account.updateClubWS = saving;
  const [grey] = brandPresets;
  creation.currentClub.set({ ...club, branding: { ...grey } });
  await creation.customiseLater();
  expect(saving.mock.lastCall?.[0].branding).toMatchObject({ bgColor: '#14503f', highlight: '#ffc94d' });

  // One that has its colours keeps them.
  saving.mockClear();
  creation.currentClub.set({ ...club, branding: { ...grey, bgColor: '#0b234e' }, socialHandles: {} });
  await creation.customiseLater();
  expect(saving).not.toHaveBeenCalled();
});
