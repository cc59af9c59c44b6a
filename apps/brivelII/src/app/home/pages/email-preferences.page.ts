import { Component, computed, inject, input, linkedSignal, type OnInit, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { TutorialOpenerService } from '@app/features/data/tutorial-opener.service';
import { BrivelMailService } from '@app/manage-club/data/brivel-mail.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { WaitingWritesService } from '@app/session/data/waiting-writes.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { withTimeout } from '@common/wait';
import type { MailStops } from '@common/wire/manage-club';
import { TranslatePipe } from '@ngx-translate/core';
import type { Person } from '../data/family.service';

type Stop = keyof MailStops;

/** The time in milliseconds after which the modal closes without an answer from the server. */
const PATIENCE = 2000;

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
  protected readonly kinds: Stop[] = [
    'stopBrivelMailTimestamp',
    'stopBrivelNewMessageTimestamp',
    'stopBrivelSummaryEmailTimestamp',
    'stopEventPrompts',
  ];
  protected readonly changes = signal(false);
  /** The saved settings, before the person changes anything. */
  private readonly known = linkedSignal((): Partial<MailStops> => this.targetContact().address ?? {});
  /** Whether the member receives each kind of email. */
  protected readonly received = linkedSignal(() => this.wanted(this.known()));

  protected readonly save = new Task(async () => {
    const { address, userAccountId } = this.targetContact();
    if (!address) return;

    const [known, now] = [this.known(), Date.now()];
    const marksOf = (received: Record<string, boolean>) => {
      const stop = (kind: Stop, none = -1) => {
        const since = known[kind] ?? none;
        return received[kind] ? none : since > 0 ? since : now;
      };
      return {
        id: address.addressId,
        stopBrivelMailTimestamp: stop('stopBrivelMailTimestamp'),
        stopBrivelNewMessageTimestamp: stop('stopBrivelNewMessageTimestamp'),
        stopBrivelSummaryEmailTimestamp: stop('stopBrivelSummaryEmailTimestamp'),
        stopEventPrompts: stop('stopEventPrompts', 0),
      };
    };
    const marks = marksOf(this.received());
    const saving = this.mail.updateSubscribe(
      [marks],
      marks.stopBrivelMailTimestamp > 0,
      marks.stopBrivelNewMessageTimestamp > 0,
      userAccountId,
      true,
      [marksOf(this.wanted(known))],
    );
    const saved = await withTimeout(saving, PATIENCE, 'late' as const);
    const failed = this.language.text('emailPreferences.failed');
    if (!saved) throw new RequestError(failed);

    // The changes wait on the device for a connection. Update the member when they are saved.
    if (saved === 'late') {
      void saving.then(async (arrived) => {
        if (arrived) {
          await this.addressBook.getMissingContact(userAccountId, true);
        } else {
          await this.toasts.presentToast(failed);
        }
      });
    }
    await this.close(saved !== 'late');
  });

  /** Loads the current settings, because the person may have changed them on another device. */
  protected readonly reading = new Task(async () => {
    const { address, userAccountId } = this.targetContact();
    const unheard = this.writes
      .requestsOf('updateSubscribe')
      .filter((write) => write.targetUserAccountId === userAccountId)
      .at(-1);
    if (unheard) return this.known.set(unheard.addresses[address?.addressId ?? 0] ?? {});
    if (this.isAdmin()) return;

    const status = await this.mail.getSubscriptionStatus(true);
    if (!status) throw new RequestError(this.language.text('emailPreferences.notRead'));

    const stops = status.addresses[address?.addressId ?? 0];
    if (stops && !this.changes()) {
      this.known.set(stops);
    }
  });

  ngOnInit(): void {
    void this.reading.run();
  }

  /** Explains the club's emails and who writes them. */
  protected async aboutMail(tap: Event): Promise<void> {
    // The link is inside the switch, so don't let the click change it.
    tap.preventDefault();
    tap.stopPropagation();
    await this.tutorials.openTutorial('teamMail', '');
  }

  private wanted(stops: Partial<MailStops>): Record<string, boolean> {
    return Object.fromEntries(this.kinds.map((kind) => [kind, (stops[kind] ?? -1) <= 0]));
  }

  protected toggle(kind: Stop, checked: boolean): void {
    this.received.update((received) => ({ ...received, [kind]: checked }));
    this.changes.set(true);
  }
}
