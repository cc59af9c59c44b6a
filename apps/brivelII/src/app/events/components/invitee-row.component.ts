import { booleanAttribute, Component, computed, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { needsHockeyConsent } from '@app/contacts/data/governing-bodies';
import type { MemberRequirements } from '@app/payments/invoices/data/team-requirements.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { ClubService } from '@app/session/data/club.service';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { isSelected } from '@common/events';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { EventRightsService } from '../data/event-rights.service';
import type { InviteeRow } from '../data/invitee-order';
import { memberMarks, memberMarksOf } from '../data/member-marks';
import type { PlayerRewards } from '../data/player-rewards.service';
import { isDraft } from '../data/teamsheet.service';
import { ListDetailLabelComponent } from './list-detail-label.component';

const marks = { Yes: 'checkmark', Maybe: 'help', No: 'close' } as const;

/** An invited person, with their answer on the portrait and what managers need to know. */
@Component({
  selector: 'app-invitee-row',
  imports: [
    ionic,
    DateTimePipe,
    ListDetailLabelComponent,
    MoneyPipe,
    SafePipe,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './invitee-row.component.html',
  styleUrl: './invitee-row.component.css',
  host: { '[class.nonPlayer]': 'row().eventUser.player === false' },
})
export class InviteeRowComponent {
  private readonly currentUser = inject(EventRightsService).currentUser;
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  /** Whether the club's members have to give their consent to the hockey association. */
  private readonly needsConsent = computed(() => needsHockeyConsent(this.club(), this.currentUser()));

  readonly row = input.required<InviteeRow>();
  readonly event = input.required<EventFixture>();
  readonly isManager = input(false, { transform: booleanAttribute });
  readonly selectedTeam = input(false, { transform: booleanAttribute });

  /** For managers: whether the person has paid what their teams require. */
  readonly requirements = input<MemberRequirements>();

  /** Whether the person has checked in at the venue. Undefined if the event has no check-in. */
  readonly kestroCheck = input<boolean>();

  /** Shows how much money the person brings the club, in place of what they have seen. */
  readonly playerInfo = input(false);
  readonly rewards = input<PlayerRewards>();

  protected readonly marks = marks;
  protected readonly addressBookId = computed(() => this.currentUser().addressBookId);
  protected readonly person = computed(() => {
    const { contact } = this.row().eventUser;
    return contact && { ...contact, checkedMembership: this.requirements()?.checkedMembership };
  });
  protected readonly answer = computed(() => this.row().eventUser.responseType ?? undefined);
  protected readonly isDraft = computed(() => isDraft(this.row().eventUser));
  /** What the person has seen: 0 for nothing, 1 for the event, 2 for its last change, and 3 for their selection. */
  protected readonly seenLevel = computed(() => {
    const { lastViewedDate = -1, selected } = this.row().eventUser;
    const { editedDate, changedDate = editedDate, eventType } = this.event();
    if (lastViewedDate < 1) return 0;
    if (lastViewedDate < changedDate) return 1;

    const isInTeam = eventType === 'Fixture' && isSelected({ selected });
    return isInTeam && lastViewedDate > selected ? 3 : 2;
  });
  protected readonly visibleMarks = computed(() => {
    if (!this.isManager()) return [];

    return memberMarksOf(this.row().eventUser, {
      selectedTeam: this.selectedTeam(),
      asksConsent: this.needsConsent(),
      isCheckedIn: !!this.kestroCheck(),
    });
  });
  protected readonly memberMarks = memberMarks;
}
