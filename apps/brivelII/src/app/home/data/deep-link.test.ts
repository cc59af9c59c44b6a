/*
 * Sends addresses through stubbed link streams and checks where they lead. start() replaces the
 * router, browser, toasts and other collaborators with stubs that append to one shared list, so a
 * test can compare effects and their order. Links are handled asynchronously, so tests wait for
 * the result, or for a fixed time when nothing should happen. MobileHomeService stays real, and
 * its slide is read directly.
 */
import { TestBed } from '@angular/core/testing';
import { Router } from '@angular/router';
import { OpenedLinksService } from '@app/platform/data/opened-links.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { LinkedClubService } from '@app/session/data/linked-club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { AttachmentPickerService } from '@app/shared/data/attachments/attachment-picker.service';
import { MobileHomeService } from '@app/shared/data/mobile-home.service';
import { ShareToService } from '@app/shared/data/share-to.service';
import { TeamDataService } from '@app/shared/data/team-data.service';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import { ModalService } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import { ModalController } from '@ionic/angular/modal-controller';
import { NavController } from '@ionic/angular/nav-controller';
import { Subject } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { DeepLinkService } from './deep-link.service';
import { UniversalLinksService } from './universal-links.service';

/**
 * With isWriting, dismissAll answers false, as if a modal refused to close. The returned objects
 * are the ones given to the services, so a test can change picker or inspect team later.
 */
function start({ isWriting = false } = {}) {
  vi.spyOn(Environment, 'webDomain', 'get').mockReturnValue('club.example');
  vi.spyOn(Environment, 'webAppHost', 'get').mockReturnValue('app.club.example');
  const opened = { links: new Subject<string>(), dynamicLinks: new Subject<string>() };
  const seen: string[] = [];
  // Builds a stub that records its label and first argument. A call without arguments is logged as
  // undefined, which is why the sharing link expects 'share undefined'.
  const note = (what: string) => async (detail: unknown) => void seen.push(`${what} ${String(detail)}`);
  const team = { teamData: {} };
  const picker = { googleDOpen: false };
  TestBed.resetTestingModule();
  TestBed.configureTestingModule({
    providers: [
      { provide: OpenedLinksService, useValue: opened },
      { provide: Router, useValue: { navigateByUrl: note('page') } },
      { provide: NavController, useValue: { navigateRoot: note('root'), navigateForward: note('forward') } },
      { provide: SafariViewControllerService, useValue: { openUrl: note('browser') } },
      { provide: ClubService, useValue: { getClubs: () => [{}] } },
      {
        provide: LinkedClubService,
        useValue: {
          // getClubs returns one entry, so the clubs count as known and links with a clubCode get
          // here. A refusal, as for strangers, stops openPage before it navigates.
          switchToClub: async (club: string) => {
            seen.push(`club ${club}`);
            return club !== 'strangers';
          },
        },
      },
      { provide: ToastService, useValue: { presentToast: note('toast') } },
      { provide: TutorialOpenerService, useValue: { openTutorial: note('tutorial') } },
      { provide: ShareToService, useValue: { iOsEntry: note('share') } },
      { provide: ModalController, useValue: {} },
      { provide: ModalService, useValue: { dismissAll: async () => !isWriting } },
      { provide: UserAccountService, useValue: {} },
      { provide: TeamDataService, useValue: team },
      { provide: AttachmentPickerService, useValue: picker },
    ],
  });
  // The streams are plain Subjects without replay, so the subscription must exist before a test
  // emits a link.
  TestBed.inject(DeepLinkService).bootLinks();
  return { opened, seen, team, picker };
}

// Each row pairs a link with its full, ordered list of effects. /kestrobeta becomes /kestro
// without a final slash and opens as a page, whereas /kestro/ leads to the explanation. The team
// row lists just the navigation because neither the team link nor the slide is written to the
// list.
it.each([
  ['https://app.club.example/app/events/open/7?day=1', ['page /app/events/open/7?day=1']],
  ['https://app.club.example/kestro/AB12', ['page /kestro/AB12']],
  ['https://app.club.example/kestrobeta/AB12', ['page /kestro/AB12']],
  ['https://app.club.example/kestrobeta', ['page /kestro']],
  [
    'https://app.club.example/kestro/',
    ['page /app/dashboard', 'toast home.noCheckInLocation', 'tutorial kestro'],
  ],
  ['https://app.club.example/payments?clubCode=tern&x=1', ['club tern', 'page /payments?clubCode=tern&x=1']],
  ['https://app.club.example/payments?clubCode=strangers', ['club strangers']],
  ['https://club.example/sites/tern/match', [`browser ${Environment.webHost}/sites/tern/match`]],
  ['https://club.example/bweb/handbook', ['page /bweb/handbook']],
  ['https://www.club.example/t/OTTERS', ['root /app/dashboard']],
  ['brivelshareto://mobileclipper?1', ['share undefined']],
  ['brivelrewards://start', ['forward /app/rewards']],
  ['brivelrewardspurchase://start', []],
  ['https://club.example', []],
  ['https://club.example//evil.example', []],
  ['https://club.example.evil.example/app', []],
])('follows %s', async (link, does) => {
  const { opened, seen } = start();
  opened.links.next(link);
  // Retries until the list matches, since the rewards link first loads its service with a dynamic
  // import.
  await vi.waitFor(() => expect(seen).toEqual(does));
});

it('doesn’t follow a link if the person wants to keep editing a form', async () => {
  const { opened, seen } = start({ isWriting: true });
  opened.links.next('https://app.club.example/app/events/open/7');
  opened.links.next('brivelrewards://start');
  // An absence can't be awaited, so this gives both links time to run through their asynchronous
  // steps.
  await new Promise((later) => setTimeout(later, 50));
  expect(seen).toEqual([]);
});

it('accepts a token for a cloud drive only while somebody is choosing files there', async () => {
  const { opened, picker } = start();
  const post = vi.spyOn(window, 'postMessage').mockReturnValue(undefined);
  opened.links.next('brivelchatpicker://#docsJSON=forged');
  // The flag is read after a dynamic import, so setting it without this pause could let the first
  // token through.
  await new Promise((later) => setTimeout(later, 50));
  picker.googleDOpen = true;
  opened.links.next('brivelchatpicker://#docsJSON=a%2Fb');
  await vi.waitFor(() => expect(post).toHaveBeenCalled());
  // Comparing the whole call list also shows that the first token wasn't posted. The second
  // arrives decoded, a%2Fb as a/b.
  expect(post.mock.calls).toEqual([[{ token: 'a/b' }, location.origin]]);
});

it('passes a link to a team to the notifications', async () => {
  const { opened } = start();
  const told: string[] = [];
  TestBed.inject(DeepLinkService).deepLink.subscribe((link) => told.push(link));
  opened.links.next('https://club.example/t%2FOTTERS');
  // The BehaviorSubject emits its initial empty string first. The link loses its leading slash but
  // keeps %2F encoded.
  await vi.waitFor(() => expect(told).toEqual(['', 't%2FOTTERS']));
  // The slide is set after navigateRoot resolves, so it can lag behind the team link.
  await vi.waitFor(() => {
    let slide = 0;
    TestBed.inject(MobileHomeService)
      .getMobileSlides()
      .subscribe((shown) => (slide = shown));
    expect(slide).toBe(1);
  });
});

it('opens the link through which the app was installed once, after a short delay', async () => {
  vi.useFakeTimers();
  const { opened, seen, team } = start();
  const universal = TestBed.inject(UniversalLinksService);
  universal.initDynamicLinks();
  // The repeated call must not add a second opening to the list.
  universal.initDynamicLinks();
  opened.dynamicLinks.next('https://club.example/welcome/joinTeam/OTTERS');
  await vi.advanceTimersByTimeAsync(499);
  expect(seen).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(seen).toEqual(['page /welcome/joinTeam/OTTERS']);
  // start() fills teamData with an object, so undefined proves that it was cleared.
  expect(team.teamData).toBeUndefined();
});
