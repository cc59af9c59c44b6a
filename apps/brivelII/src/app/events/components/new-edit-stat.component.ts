/*
 * Edits a copy of one match entry and hands it to the parent when the person saves. The copy,
 * `draft`, starts from the `stat` input, and the methods for the kind, the minute and the player
 * change it through `updateDraft`. `saveStat` emits it once it has a kind or a description. Until
 * then the parent's entry stays as it was, and `isChanged` tells whether the two differ.
 */
import {
  ChangeDetectorRef,
  Component,
  computed,
  ElementRef,
  inject,
  input,
  linkedSignal,
  output,
  viewChild,
} from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { SelectTextDirective } from '@app/shared/directives/select-text.directive';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { isSelected } from '@common/events';
import { isDeepEqual } from '@common/merge-changes';
import type { EventFixture, EventUser, MatchStatistic } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { EventFixtureService } from '../data/event-fixture.service';
import { eventStatData, statKindsForSport, statTextKey } from '../data/match-statistics';
import { choosePlayer } from '../events.screens';

/**
 * The highest minute that `setTime` stores. Larger numbers are lowered to it, not refused.
 */
const LAST_MINUTE = 120;

/** What the person has done in the form: the changed entry, "delete", or undefined if they have cancelled. */
export type StatOutcome = MatchStatistic | 'delete' | undefined;

/** The form for something that happened in a match, such as a goal. */
@Component({
  selector: 'app-new-edit-stat',
  imports: [ionic, SelectTextDirective, TranslatePipe, UserImageComponent],
  templateUrl: './new-edit-stat.component.html',
  styleUrl: './new-edit-stat.component.css',
})
export class NewEditStatComponent {
  private readonly addressBook = inject(AddressBookService);
  private readonly events = inject(EventFixtureService);
  private readonly modals = inject(ModalService);
  private readonly changeDetector = inject(ChangeDetectorRef);

  readonly stat = input.required<MatchStatistic>();
  readonly isNew = input(false);
  readonly event = input.required<EventFixture>();
  readonly sportCodeId = input.required<number>();
  readonly finished = output<StatOutcome>();

  protected readonly statText = statTextKey;
  /**
   * The current kind is taken from `stat`, not from the draft, so picking another kind doesn't
   * rebuild the list while the form is open.
   */
  protected readonly kinds = computed(() =>
    statKindsForSport(this.sportCodeId(), this.stat().event?.keyName),
  );
  /**
   * `read: ElementRef` gives the DOM element instead of the Ionic component's wrapper. `saveStat`
   * needs the element to click it.
   */
  private readonly kindField = viewChild<string, ElementRef<HTMLElement>>('kind', { read: ElementRef });
  private readonly description = viewChild<unknown, ElementRef<HTMLIonTextareaElement>>('description', {
    read: ElementRef,
  });
  /**
   * A shallow copy that can be written to. If the parent passes another `stat`, the draft starts
   * again from that one and unsaved changes are gone.
   */
  protected readonly draft = linkedSignal(() => ({ ...this.stat() }));
  /**
   * Starts open if the entry already has a description. It doesn't follow the draft, so the field
   * stays when the person clears its text.
   */
  protected readonly showDescription = linkedSignal(() => !!this.stat().description);
  protected readonly contact = computed(() => {
    const { userAccountId } = this.draft();
    return userAccountId ? this.addressBook.getContactSync(userAccountId) : undefined;
  });
  /** Whether there are changes that haven't been confirmed yet. */
  readonly isChanged = computed(() => !isDeepEqual(this.draft(), this.stat()));
  /**
   * A player is either somebody from the club, known by id, or a name for the opposition.
   */
  protected readonly hasPlayer = computed(() => !!this.draft().userAccountId || !!this.draft().opposition);

  protected addDescription(): void {
    this.showDescription.set(true);
    // Draw the field at once. Phones open their keyboard only while a tap is being handled.
    this.changeDetector.detectChanges();
    // The view query finds the field only after it has been drawn, so this has to come after
    // `detectChanges`.
    void this.description()?.nativeElement.setFocus();
  }

  protected updateDraft(fields: Partial<MatchStatistic>): void {
    this.draft.update((draft) => ({ ...draft, ...fields }));
  }

  protected pickEvent(keyName: unknown): void {
    // A key that isn't in the list sets the event to undefined. `saveStat` then accepts the entry
    // only with a description.
    this.updateDraft({ event: eventStatData.find((kind) => kind.keyName === keyName) });
  }

  /**
   * Stores a whole minute from 0 to `LAST_MINUTE`, or an empty string if there is no usable
   * number. For example, "47.6" becomes 48, 130 becomes 120, -3 becomes 0 and "abc" becomes ''.
   */
  protected setTime(value: string | number | null | undefined): void {
    // Empty input is checked separately because `Number('')` and `Number(null)` are 0. Without
    // this check, a cleared field would be stored as minute 0.
    const isEmpty = value === '' || value === null || value === undefined;
    const minute = Math.round(Number(value));
    const isMinute = !isEmpty && Number.isFinite(minute);
    const time = isMinute ? Math.min(Math.max(minute, 0), LAST_MINUTE) : '';
    this.updateDraft({ time });
  }

  protected readonly choosePlayer = new Task(async () => {
    const { opponent, title, contactLabelIds } = this.event();
    // `||` rather than `??`, so an empty opponent also falls back to the title.
    const opposition = opponent || title;
    const eventUsers = await this.loadPlayers();
    const inputs = { eventUsers, contactLabelIds, opposition };
    const chosenPlayer = await this.modals.open(choosePlayer, inputs, sidePanel);
    if (chosenPlayer) {
      // Both fields are cleared before the choice is spread over them. Otherwise a change from a
      // club player to the opposition would leave the old id in the draft. Closing the panel
      // without a choice leaves the draft alone.
      this.updateDraft({ userAccountId: undefined, opposition: undefined, ...chosenPlayer });
    }
  });

  /** The invited players, and everybody else who was selected for the match. */
  private async loadPlayers(): Promise<EventUser[]> {
    const { eventFixtureId, eventUsersData } = this.event();
    // The service's event comes first, as it may hold people that the input doesn't have. The
    // input's own list is used if the service has no such event or no user data for it.
    const knownUsers = this.events.findEvent(eventFixtureId)?.eventUsersData ?? eventUsersData;
    // If the event didn't contain its invited people yet when the form was opened, load them now.
    const invitedUsers = knownUsers?.data ?? (await this.events.loadInvitedOrStored(eventFixtureId));
    return invitedUsers.filter((user) => user.player || isSelected(user));
  }

  protected saveStat(): void {
    const { event, description } = this.draft();
    // A description of nothing but spaces doesn't count. A real description is enough without a
    // kind, and it is emitted untrimmed.
    const saysWhatHappened = !!event || !!description?.trim();
    if (saysWhatHappened) {
      this.finished.emit(this.draft());
    } else {
      // Open the list of what can happen in a match.
      this.kindField()?.nativeElement.click();
    }
  }
}
