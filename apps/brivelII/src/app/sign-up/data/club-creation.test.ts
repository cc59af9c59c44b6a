/*
 * Drives ClubCreation and the services around it against a simulated server, with one signed-in
 * person per test. Tests either go through load(), which also replaces the club search, or sign in
 * themselves and build the creation by hand. A second ClubCreation within one test stands for a
 * reload: it is a new object, but sessionStorage is not cleared until the test ends. Where the
 * server's own data matters, tests change `world` directly, as another device would.
 */
import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { parsePhone } from '@app/shared/data/phone-value';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { brandPresets } from '@common/branding';
import { countryByCode } from '@common/countries';
import { firstDefinedValue } from '@common/loadable';
import type { ClubRecord } from '@common/wire/session';
import type { FoundClub } from '@common/wire/sign-up';
import { NavController } from '@ionic/angular/nav-controller';
import { of } from 'rxjs';
import { afterEach, expect, it, vi } from 'vitest';
import { requestSender } from '../../../../../server/src/testing/asking';
import { signIn } from '../../../../../server/src/testing/device';
import { ClubCreation, SignUpStep } from './club-creation.service';
import { ClubSearchService } from './club-search.service';
import { NewClubSetupService, SetupStep } from './new-club-setup.service';
import { NewClubService } from './new-club.service';
import { UnfinishedClubService } from './unfinished-club.service';

// Clearing happens between tests and not in load(), because some tests load twice and need what
// the first form left behind.
afterEach(() => sessionStorage.clear());

/**
 * Only these two fields are filled. The cast hides that, so code that reads another field of the
 * club gets undefined here.
 */
const rovers = (club: string) => ({ club, title: 'Riverside Rovers' }) as FoundClub;

/** Loads the form, which then searches for clubs with the same name. */
async function load(clubs: FoundClub[]) {
  await signIn('Noor Haddad');
  // The array is copied at the time of the search, so a club pushed later appears in the next
  // search but not in a result that was already delivered.
  vi.spyOn(TestBed.inject(ClubSearchService), 'findByName').mockImplementation(() => of([...clubs]));
  // The class is built with `new` to get a fresh instance each time, and inject() inside it works
  // only within an injection context.
  const creation = TestBed.runInInjectionContext(() => new ClubCreation());
  const offered = () => {
    // Pending effects have to run before the signal is read, or the list could still belong to the
    // previous name or step.
    TestBed.tick();
    return creation.details.clubData().map(({ club }) => club);
  };
  return { creation, offered };
}

// The server ends up with rovers, rovers2 and riverside. Only rovers2 stems from the failed
// attempt and has to be left out. Riverside is just as new but has another title, so being new is
// not enough to be hidden.
it('doesn’t suggest the club that is just being created, if the answer of the server got lost', async () => {
  const clubs = [rovers('rovers')];
  const { creation, offered } = await load(clubs);
  // The trailing space differs from the title "Riverside Rovers", so the match must also hold for
  // a name typed this way.
  creation.details.clubName.set('Riverside Rovers ');
  creation.signUpStep.set(3);
  // The first search has to be answered before saving, so that rovers is known to have existed
  // before the attempt.
  await vi.waitFor(() => expect(offered()).toEqual(['rovers']));
  vi.spyOn(TestBed.inject(NewClubService), 'create').mockImplementation(async () => {
    // The club is added before the error is thrown: the server did its work, and only the answer
    // is missing.
    clubs.push(rovers('rovers2'));
    throw new Error('No answer');
  });
  // This resolves even though create() throws. The failure shows up in stepChange.error() instead.
  await creation.saveAndOpenStep(SignUpStep.Teams);
  expect(creation.stepChange.error()).toBeTruthy();
  // Called for its tick, not its result: effects run once more after the failure, before the form
  // is loaded anew.
  offered();

  clubs.push({ ...rovers('riverside'), title: 'Riverside Runners' });
  const again = await load(clubs);
  await vi.waitFor(() => expect(again.offered()).toEqual(['rovers', 'riverside']));
});

// The British number sets the country as long as nobody has chosen one. After Spain is chosen, the
// same number no longer changes it, neither in this form nor in the reloaded one.
it('creates the club in the chosen country, even if the phone number is from another one', async () => {
  const phone = parsePhone('07700 900123', 'GB') ?? null;
  const { creation } = await load([]);
  creation.signUpStep.set(1);
  creation.details.onPhoneChange(phone);
  expect(creation.details.countryId()).toBe(countryByCode('GB')?.id);
  const spain = countryByCode('ES')?.id ?? 0;
  creation.details.chooseCountry(spain);
  creation.details.onPhoneChange(phone);
  expect(creation.details.countryId()).toBe(spain);

  // Lets pending effects run before the form is built again, since the choice of Spain has to
  // outlast this instance.
  TestBed.tick();
  const again = await load([]);
  again.creation.details.onPhoneChange(phone);
  expect(again.creation.details.countryId()).toBe(spain);
});

// Colours equal to the first preset count as not chosen, so postponing replaces them. The cases
// below vary what the club already has.
it('uses the colours from the preview if this step is postponed', async () => {
  const { creation } = await load([]);
  const account = TestBed.inject(UserAccountService);
  const club = account.clubService.getCurrentClub();
  // Replaced so that the first argument of the last call shows exactly what would be saved.
  const saving = vi.fn<UserAccountService['updateClubWS']>(async () => club);
  account.updateClubWS = saving;
  const [grey] = brandPresets;
  creation.currentClub.set({ ...club, branding: { ...grey } });
  await creation.customiseLater();
  expect(saving.mock.lastCall?.[0].branding).toMatchObject({ bgColor: '#14503f', highlight: '#ffc94d' });

  // If the club has its own logo by now, it is kept.
  const logo = '/storage/clubs/saltmarsh/logo.png';
  // A logo does not count as a choice of colours: the background still changes from the preset,
  // and the logo is part of the same save.
  creation.currentClub.set({ ...club, branding: { ...grey, logo } });
  await creation.customiseLater();
  expect(saving.mock.lastCall?.[0].branding).toMatchObject({ bgColor: '#14503f', logo });

  // If the club already has its own colours, they are kept.
  saving.mockClear();
  // One colour that differs from the preset is enough to count as the club's own. The mock was
  // cleared because the two saves above would otherwise fail the check.
  creation.currentClub.set({ ...club, branding: { ...grey, bgColor: '#0b234e' }, socialHandles: {} });
  await creation.customiseLater();
  expect(saving).not.toHaveBeenCalled();

  // The website was typed before the step was postponed, so it is saved.
  creation.look.websiteDomain.set('https://saltmarsh.example');
  await creation.customiseLater();
  // toEqual instead of toMatchObject: the website must be the only field, so the club's colours
  // are not sent along.
  expect(saving.mock.lastCall?.[0]).toEqual({ websiteDomain: 'https://saltmarsh.example' });
});

// A stored preset reads back as an empty branding, while a colour of the club's own comes back
// unchanged.
it('shows the same colours after a reload if the club has none yet', async () => {
  const { enter } = await signIn('Gwenllian Prys-Abercrombie');
  enter('saltmarsh');
  const setup = TestBed.inject(NewClubSetupService);
  // Fixes the step at which resume() continues, whatever setup attributes are stored.
  setup.pendingStep = async () => SetupStep.Customise;
  setup.checkStepClubAttribute = async () => [];
  const { clubService, updateClub } = TestBed.inject(UserAccountService);
  const branding = async (look: ClubRecord['branding']) => {
    // The club is updated before the creation is built, so that the new instance starts from this
    // branding.
    updateClub({ ...clubService.getCurrentClub(), branding: look }, 'saltmarsh');
    const creation = TestBed.runInInjectionContext(() => new ClubCreation());
    await creation.resume();
    return creation.look.branding();
  };
  expect(await branding({ ...brandPresets[0] })).toEqual({});
  expect(await branding({ bgColor: '#0b234e' })).toEqual({ bgColor: '#0b234e' });
});

// The person cancels the question about the unfinished setup, and their clubs are loaded again
// while it is open. The decision to sign them out must survive that.
it('signs people out if they leave the setup and have no other club, even if their clubs were loaded again', async () => {
  const { enter, userAccountId } = await signIn('Gwenllian Prys-Abercrombie');
  enter('saltmarsh');
  const account = TestBed.inject(UserAccountService);
  const setup = TestBed.inject(NewClubSetupService);
  // Each club is marked as unfinished, so there is none left to which the person could go instead.
  for (const club of account.clubService.getClubs()) {
    setup.setAttribute(SetupStep.Teams, club, userAccountId);
  }
  const leave = async () => {
    enter('saltmarsh');
    return { role: 'cancel' };
  };
  // Just the two methods needed here exist, hence the cast through unknown. Calling another method
  // of the alert would throw.
  const alert = { present: async () => undefined, onDidDismiss: leave } as unknown as HTMLIonAlertElement;
  const asked = vi.spyOn(TestBed.inject(AlertsService), 'create').mockResolvedValue(alert);
  const next = vi.spyOn(TestBed.inject(NavController), 'navigateRoot').mockResolvedValue(true);
  const creation = TestBed.runInInjectionContext(() => new ClubCreation());
  // The attributes set above may take a moment to become visible, and resume() depends on the
  // pending step.
  await vi.waitFor(async () => expect(await setup.pendingStep()).toBe(SetupStep.Teams));
  await creation.resume();
  expect(asked).toHaveBeenCalledOnce();
  expect(account.logout).toHaveBeenCalledWith(true);
  expect(next).toHaveBeenCalledWith('/welcome');
  expect(creation.signUpStep()).toBe(0);
});

// The second attribute for the same club has to win over the first: Customise is pending, then
// nothing is.
it('doesn’t ask to finish a club that was just finished', async () => {
  const { enter, userAccountId } = await signIn('Gwenllian Prys-Abercrombie');
  enter('saltmarsh');
  const club = TestBed.inject(UserAccountService).clubService.getCurrentClub();
  const setup = TestBed.inject(NewClubSetupService);
  setup.setAttribute(SetupStep.Customise, club, userAccountId);
  expect(await setup.pendingStep()).toBe(SetupStep.Customise);
  setup.setAttribute(SetupStep.Finished, club, userAccountId);
  expect(await setup.pendingStep()).toBeUndefined();
});

it('skips the step for teams if they were created on another device', async () => {
  const { enter, world } = await signIn('Gwenllian Prys-Abercrombie');
  // The teams are removed before the club is entered, so that it starts without one and the setup
  // stops at step 4.
  for (const { teamId } of world.teamsOf('saltmarsh')) {
    world.teams.delete(teamId);
  }
  enter('saltmarsh');
  const setup = TestBed.inject(NewClubSetupService);
  setup.pendingStep = async () => SetupStep.Teams;
  setup.checkStepClubAttribute = async () => [];
  const step = async () => {
    const creation = TestBed.runInInjectionContext(() => new ClubCreation());
    await creation.resume();
    return creation.signUpStep();
  };
  expect(await step()).toBe(4);
  // Added to the server's data and not through the app. A single team is enough to move on to step
  // 5.
  world.addTeam({ club: 'saltmarsh', name: 'Under 12s', kind: 'team', parentId: 0 });
  expect(await step()).toBe(5);
});

// The question is answered with yes twice. The second time, the setup is finished while the
// question is open, so the state has to be checked again after the answer.
it('doesn’t repeat the setup if it was finished on another device in the meantime', async () => {
  const { enter, world, userAccountId } = await signIn('Gwenllian Prys-Abercrombie');
  enter('saltmarsh');
  const club = TestBed.inject(UserAccountService).clubService.getCurrentClub();
  const setup = TestBed.inject(NewClubSetupService);
  setup.setAttribute(SetupStep.Teams, club, userAccountId);
  await setup.pendingStep();
  // The existing row is kept so that the later request changes this attribute instead of adding
  // another.
  const [row] =
    (await firstDefinedValue(TestBed.inject(UserAttributesService).hasAttribute('newClubSetup'))) || [];
  const next = vi.spyOn(TestBed.inject(NavController), 'navigateForward').mockResolvedValue(true);
  const answer = vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(true);
  const question = TestBed.inject(UnfinishedClubService);
  TestBed.inject(UserAccountService).getLatestDravoVoucher = async () => club;
  await question.offerToContinue();
  expect(next).toHaveBeenCalledWith('/welcome/create');
  // Without this, the navigation of the first round would fail the last expectation.
  next.mockClear();
  answer.mockImplementation(async () => {
    const attribute = { ...row!, value: String(SetupStep.Finished) };
    // Sent straight to the simulated server, bypassing the setup service of this app. The value is
    // a string because attributes are stored as text.
    await requestSender(world)('Gwenllian Prys-Abercrombie', 'setAttribute', { attribute });
    return true;
  });
  await question.offerToContinue();
  expect(next).not.toHaveBeenCalled();
});
