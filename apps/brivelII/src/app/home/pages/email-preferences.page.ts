import { Component, computed, inject, input, linkedSignal, type OnInit, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { WaitingWritesService } from '@app/session/data/waiting-writes.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { BrivelMailService } from '@app/shared/data/brivel-mail.service';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { withTimeout } from '@common/wait';
import type { MailStops } from '@common/wire/manage-club';
import { TranslatePipe } from '@ngx-translate/core';
import type { Person } from '../data/family.service';

type EmailKind = keyof MailStops;

/** The server stores this in place of a time if the member receives a kind of email. */
const NOT_STOPPED = -1;

/** After this time, the modal closes without an answer from the server. */
const SAVE_TIMEOUT_MS = 2000;

/**
 * Lets members choose which emails they receive. Closes with true if the changes are saved, so that the caller can load
 * the member again.
 */
@Component({
  selector: 'app-email-preferences',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  templateUrl: './email-preferences.page.html',
  styles: `
    .link {
      color: var(--first-text);
      font: inherit;
      text-decoration: underline;
    }
  `,
})
export class EmailPreferencesComponent extends ModalScreen<boolean> implements OnInit {
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);
  private readonly mail = inject(BrivelMailService);
  private readonly toasts = inject(ToastService);
  private readonly tutorials = inject(TutorialOpenerService);
  private readonly writes = inject(WaitingWritesService);

  readonly targetContact = input.required<Person>();
  /** Whether an administrator changes the settings of another member. */
  readonly isAdmin = input(false);

  private readonly clubs = inject(ClubService);
  protected readonly club = toSignal(this.clubs.currentClub, { requireSync: true });
  protected readonly hasOtherClubs = computed(() => !!this.club() && this.clubs.getClubs().length > 1);
  protected readonly kinds: EmailKind[] = [
    'stopBrivelMailTimestamp',
    'stopBrivelNewMessageTimestamp',
    'stopBrivelSummaryEmailTimestamp',
    'stopEventPrompts',
  ];
  protected readonly changes = signal(false);
  /** The saved settings, before the person changes anything. */
  private readonly savedStops = linkedSignal((): Partial<MailStops> => this.targetContact().address ?? {});
  /** Whether the member receives each kind of email. */
  protected readonly received = linkedSignal(() => this.receivedKinds(this.savedStops()));

  protected readonly save = new Task(async () => {
    const { address, userAccountId } = this.targetContact();
    if (!address) return;

    const savedStops = this.savedStops();
    const newStops = toMailStops(address.addressId, this.received(), savedStops);
    const previousStops = toMailStops(address.addressId, this.receivedKinds(savedStops), savedStops);
    const stopsBrivelMail = newStops.stopBrivelMailTimestamp > 0;
    const stopsMessageEmails = newStops.stopBrivelNewMessageTimestamp > 0;
    const isForSingleClub = true;
    const saving = this.mail.updateSubscribe(
      [newStops],
      stopsBrivelMail,
      stopsMessageEmails,
      userAccountId,
      isForSingleClub,
      [previousStops],
    );
    const result = await withTimeout(saving, SAVE_TIMEOUT_MS, 'late' as const);
    if (!result) throw new RequestError(this.language.text('emailPreferences.failed'));

    const isLate = result === 'late';
    if (isLate) {
      void this.updateMemberWhenSaved(saving, userAccountId);
    }
    await this.close(!isLate);
  });

  /** Loads the current settings, because the person may have changed them on another device. */
  protected readonly loadSettings = new Task(async () => {
    const { address, userAccountId } = this.targetContact();
    const addressId = address?.addressId ?? 0;
    const waitingRequest = this.writes
      .requestsOf('updateSubscribe')
      .filter((request) => request.targetUserAccountId === userAccountId)
      .at(-1);
    if (waitingRequest) {
      this.savedStops.set(waitingRequest.addresses[addressId] ?? {});
      return;
    }
    if (this.isAdmin()) return;

    const status = await this.mail.getSubscriptionStatus(true);
    if (!status) throw new RequestError(this.language.text('emailPreferences.notRead'));

    const loadedStops = status.addresses[addressId];
    if (loadedStops && !this.changes()) {
      this.savedStops.set(loadedStops);
    }
  });

  ngOnInit(): void {
    void this.loadSettings.run();
  }

  /** The changes wait on the device for a connection. Loads the member again when the server has saved them. */
  private async updateMemberWhenSaved(
    saving: Promise<object | undefined>,
    userAccountId: number,
  ): Promise<void> {
    const isSaved = await saving;
    if (isSaved) {
      await this.addressBook.reloadContact(userAccountId);
    } else {
      await this.toasts.presentToast(this.language.text('emailPreferences.failed'));
    }
  }

  /** Explains the club's emails and who writes them. */
  protected async explainBrivelMail(tap: Event): Promise<void> {
    // The link is inside the switch, so don't let the click change it.
    tap.preventDefault();
    tap.stopPropagation();
    await this.tutorials.openTutorial('teamMail', '');
  }

  private receivedKinds(stops: Partial<MailStops>): Record<string, boolean> {
    const isReceived = (kind: EmailKind) => (stops[kind] ?? NOT_STOPPED) <= 0;
    return Object.fromEntries(this.kinds.map((kind) => [kind, isReceived(kind)]));
  }

  protected toggle(kind: EmailKind, checked: boolean): void {
    this.received.update((received) => ({ ...received, [kind]: checked }));
    this.changes.set(true);
  }
}

/** Returns for each kind of email since when the member doesn't receive it. Earlier times are kept. */
function toMailStops(addressId: number, received: Record<string, boolean>, savedStops: Partial<MailStops>) {
  const stoppedSince = (kind: EmailKind, valueIfReceived = NOT_STOPPED) => {
    if (received[kind]) return valueIfReceived;

    const savedTime = savedStops[kind] ?? valueIfReceived;
    return savedTime > 0 ? savedTime : Date.now();
  };
  return {
    id: addressId,
    stopBrivelMailTimestamp: stoppedSince('stopBrivelMailTimestamp'),
    stopBrivelNewMessageTimestamp: stoppedSince('stopBrivelNewMessageTimestamp'),
    stopBrivelSummaryEmailTimestamp: stoppedSince('stopBrivelSummaryEmailTimestamp'),
    stopEventPrompts: stoppedSince('stopEventPrompts', 0),
  };
}
