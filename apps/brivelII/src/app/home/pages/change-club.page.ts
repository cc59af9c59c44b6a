/*
 * Lists a person's clubs with the next events of the family, and switches to the club that they
 * choose. If the opener passes the code of a known club, the page switches at once and loads no
 * events. Otherwise it requests the events while it checks the connection, and `events` moves from
 * undefined to a map, which may be empty. Refreshing uses the same loading step after it has
 * renewed the user's details.
 */
import { Component, computed, inject, input, type OnInit, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { ChangeClubService } from '@app/shared/data/change-club.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { currentResponse, isCancelled, isSelected } from '@common/events';
import { relativeIds } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { FamilyEvent, MiniUser } from '@common/wire/home';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { eventsByClub, type PersonEvents } from '../data/club-events';
import { ClubSwitchService, type ClubTarget } from '../data/club-switch.service';

/** Lists all clubs of a person with their next events and new messages. The club that they used last comes first. */
@Component({
  selector: 'app-change-club',
  imports: [
    ionic,
    ModalHeadComponent,
    ClubCrestComponent,
    EventCardComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './change-club.page.html',
  styleUrl: './change-club.page.css',
})
export class ChangeClubComponent extends ModalScreen<ClubRecord> implements OnInit {
  private readonly account = inject(UserAccountService);
  private readonly handOver = inject(ChangeClubService);
  private readonly clubSwitch = inject(ClubSwitchService);
  private readonly loader = inject(LoaderService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly toasts = inject(ToastService);

  readonly newClub = input<string>();

  private readonly clubs = toSignal(this.account.clubService.clubsSubscriber, { initialValue: [] });
  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  /**
   * Sorts a copy, because `sort` would change the array inside the `clubs` signal. A club without
   * `clubLastUsed` counts as 0: the values 5, undefined and 9 become 9, 5 and undefined.
   */
  protected readonly clubsArray = computed(() =>
    [...this.clubs()].sort((a, b) => (b.clubLastUsed ?? 0) - (a.clubLastUsed ?? 0)),
  );

  /** The next events by the club's `addressBookId`, or undefined while they are loading. */
  protected readonly events = signal<Map<number, PersonEvents[]> | undefined>(undefined);
  /** The club and person whose events are all visible, such as "3-7". Other lists only show the next event. */
  protected readonly expandedEvents = signal('');

  protected readonly refresh = new Task(async () => {
    const { offline } = await this.offlineCheck.checkNow();
    // Stop before anything is replaced, so the events already shown stay visible.
    if (offline) return;

    // `getEvents` reads the user from the account, so the fresh details must be there first.
    await this.account.getFreshUserDetails();
    await this.getEvents();
    await this.toasts.presentToast('changeClub.refreshed');
  });

  ngOnInit(): void {
    // Inputs have their values here but not yet in the constructor. Without `newClub`, or with a
    // code that isn't in the list, nothing is found and the list appears.
    const club = this.clubs().find(({ club }) => club === this.newClub());
    if (club) {
      void this.selectClub(club, 'home');
    } else {
      void this.loadFirstEvents();
    }
  }

  /** Loads the events. Without a connection, the clubs appear without their events. */
  private async loadFirstEvents(): Promise<void> {
    // Fills in an empty map only while `events` is undefined, so events that have already arrived
    // are kept.
    const showClubsWithoutEvents = () => this.events.update((events) => events ?? new Map());
    // Not awaited yet, so that the connection check runs at the same time. A `RequestError` ends
    // the loading state with an empty map, and other errors are thrown again.
    const loading = this.getEvents().catch((error) => {
      if (!(error instanceof RequestError)) throw error;
      showClubsWithoutEvents();
    });
    const isConnected = await this.loader.isConnected();
    if (!isConnected) {
      showClubsWithoutEvents();
      // Show the missing connection. Otherwise it would look as if there were no events.
      void this.offlineCheck.checkNow();
    }
    // Events that arrive late still replace the empty map. Errors that were thrown again leave the
    // method here.
    await loading;
  }

  private async getEvents(): Promise<void> {
    const user = this.account.getCurrentUser();
    const clubs = this.clubs();
    const dependantIds = clubs.flatMap(({ addressBookId }) => relativeIds(user.dependants, addressBookId));
    // A relative can belong to several clubs, but their id is requested once: user 4 with the
    // relatives 7 and 7 gives 4 and 7.
    const familyIds = [...new Set([user.userAccountId, ...dependantIds])];
    const addressBookIds = clubs.map(({ addressBookId }) => addressBookId);
    const nextEvents = await this.handOver.getUsersEvents(familyIds, addressBookIds);
    this.events.set(eventsByClub(clubs, nextEvents, user));
  }

  /** Returns only the next event, until the person opens the whole list. */
  protected visibleEvents({ events }: PersonEvents, key: string): FamilyEvent[] {
    // There is one key for the whole page, so expanding a list collapses the one before. A person
    // without events gets an empty list.
    const isExpanded = this.expandedEvents() === key;
    return isExpanded ? events : events.slice(0, 1);
  }

  /**
   * Returns a person's teams. The club's other teams are unknown here, so an event must never seem to be for everybody.
   */
  protected teamsOf({ addressLabels }: MiniUser): ContactLabel[] {
    // Copies the label before overriding the flag, so the event's own data stays unchanged.
    return addressLabels.map(({ contactLabel }) => ({ ...contactLabel, displayAddressBook: false }));
  }

  protected answerBadge({ eventUser, eventType }: FamilyEvent): { mark: string; icon: string; text: string } {
    // Selection for a fixture comes before the answer: a selected player sees the shirt even after
    // answering No.
    if (eventType === 'Fixture' && isSelected(eventUser)) {
      return { mark: 'yes', icon: 'shirt', text: 'changeClub.selected' };
    }

    const answer = currentResponse(eventUser);
    if (answer === 'Yes') return { mark: 'yes', icon: 'checkmark', text: 'Yes' };
    if (answer === 'No') return { mark: 'no', icon: 'close', text: 'No' };

    // A missing answer shares the mark and icon of Maybe, and only the text tells them apart.
    const text = answer === 'Maybe' ? 'changeClub.maybe' : 'changeClub.noAnswer';
    return { mark: 'maybe', icon: 'help', text };
  }

  protected readonly isCancelled = isCancelled;

  protected async selectClub(club: ClubRecord, target: ClubTarget): Promise<void> {
    // Closing hands the club to the opener as the result. The switch starts only after that, when
    // this modal no longer covers the target.
    await this.close(club);
    await this.clubSwitch.switchTo(club, target);
  }
}
