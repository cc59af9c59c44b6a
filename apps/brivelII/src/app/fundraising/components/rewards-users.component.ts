/*
 * Shows one list of members at a time, and lets the user tick people in the 'unRegistered_users'
 * list to send them a prompt. The ticks live in a writable signal that the parent hands over:
 * setSelected and selectAll put new sets into it, and the checkboxes, the count and the ids to be
 * prompted all follow from it. sendNotication passes those ids to a modal. With selectAndSend,
 * ngOnInit selects everybody and opens that modal straight away.
 */
import { ScrollingModule } from '@angular/cdk/scrolling';
import {
  Component,
  computed,
  inject,
  input,
  linkedSignal,
  type OnInit,
  output,
  type WritableSignal,
} from '@angular/core';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import type { Contact } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import type { Contributor, RewardsUsers, UsersSegment } from '../data/club-rewards';
import { formatPounds } from '../data/pounds';
import { rewardsPromptModal } from '../fundraising.screens';

/** Lists the members who raise money for the club, and those who could be asked to join them. */
@Component({
  selector: 'app-brivel-users',
  imports: [ionic, ModalHeadComponent, DateTimePipe, ScrollingModule, TranslatePipe, UserImageComponent],
  template: `
    <app-modal-head
      [title]="'rewardsAdmin.users.' + segment() | translate"
      [showBackButton]="isInModal ? undefined : true"
      (backClicked)="backEvent.emit()"
    >
      @if (!isMobile) {
        <ion-toolbar>
          <ion-segment scrollable [value]="segment()" (ionChange)="segmentChanged($event.detail.value)">
            @for (one of segments(); track one) {
              <ion-segment-button [value]="one">{{
                'rewardsAdmin.users.short.' + one | translate
              }}</ion-segment-button>
            }
          </ion-segment>
        </ion-toolbar>
      }
    </app-modal-head>
    @if (canSelect()) {
      <div class="bar">
        <span class="soft">{{ 'rewardsAdmin.users.explain' | translate }}</span>
        <ion-button size="small" fill="clear" (click)="selectAll()">{{
          'rewardsAdmin.users.selectAll' | translate
        }}</ion-button>
      </div>
    }
    <ion-content [scrollY]="false">
      @if (members().length) {
        <cdk-virtual-scroll-viewport [itemSize]="60" [minBufferPx]="1200" [maxBufferPx]="1800">
          <div *cdkVirtualFor="let member of members(); trackBy: trackById" class="row">
            <app-user-image [width]="38" [contact]="member" />
            @if (canSelect()) {
              <ion-checkbox
                justify="space-between"
                [checked]="selectedIds().has(member.userAccountId)"
                (ionChange)="setSelected(member, $event.detail.checked)"
              >
                <b class="clip">{{ member.firstName }} {{ member.lastName }}</b>
                @if (memberSince(member); as since) {
                  <span class="soft">{{
                    'rewardsAdmin.users.since'
                      | translate: { day: since | dateTime: 'toFormat' : 'd MMM yyyy' }
                  }}</span>
                }
              </ion-checkbox>
            } @else {
              <b class="clip">{{ member.firstName }} {{ member.lastName }}</b>
              <span class="sum"
                ><small>{{ 'rewardsAdmin.users.contributed' | translate }}</small
                >{{ formatPounds(member.contribution ?? 0) }}</span
              >
            }
          </div>
        </cdk-virtual-scroll-viewport>
      } @else {
        <div class="empty">
          <p>{{ 'rewardsAdmin.users.nobody' | translate }}</p>
        </div>
      }
    </ion-content>
    @if (canSelect()) {
      <ion-footer>
        <ion-toolbar>
          <ion-button expand="block" [disabled]="!selectedCount()" (click)="sendNotication()">{{
            'rewardsAdmin.users.send' | translate: { count: selectedCount() }
          }}</ion-button>
        </ion-toolbar>
      </ion-footer>
    }
  `,
  styles: `
    ion-segment-button {
      --padding-start: var(--space-3);
      --padding-end: var(--space-3);
    }
    ion-content {
      --padding-top: 0;
      --padding-bottom: 0;
      --padding-start: 0;
      --padding-end: 0;
    }
    cdk-virtual-scroll-viewport {
      block-size: 100%;
      background: var(--card);
    }
    .row {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      block-size: 60px;
      padding-inline: var(--space-4);
      border-block-end: 1px solid var(--line);
    }
    ion-checkbox,
    .row > b {
      flex: 1;
      min-inline-size: 0;
    }
    .sum {
      display: grid;
      justify-items: end;
      font: var(--kit-title);
    }
    small {
      font: var(--text-note);
    }
    .bar {
      display: flex;
      align-items: center;
      justify-content: space-between;
      padding: 0 0 var(--space-2) var(--space-4);
    }
  `,
})
export class RewardsUsersComponent extends ModalScreen<void> implements OnInit {
  private readonly modals = inject(ModalService);
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;

  /**
   * The list to start with. Where the tabs are hidden, on a mobile resolution, this input alone
   * decides what is shown.
   */
  readonly selectedSegment = input<UsersSegment>('active_users');
  readonly rewardsUsers = input.required<RewardsUsers>();
  /** The ids of the selected members. The parent page stores them, so that they stay when this list is closed. */
  readonly selection = input.required<WritableSignal<ReadonlySet<number>>>();
  /**
   * The first call reads the input and the second reads the signal inside it, so this follows new
   * contents as well as a different signal from the parent.
   */
  protected readonly selectedIds = computed(() => this.selection()());
  readonly currentClub = input.required<ClubRecord>();
  /**
   * Read once in ngOnInit, so changing it later has no effect.
   */
  readonly selectAndSend = input(false);
  readonly backEvent = output();

  protected readonly formatPounds = formatPounds;
  /**
   * Tapping a tab changes this local copy without telling the parent. A new selectedSegment
   * replaces it.
   */
  protected readonly segment = linkedSignal(() => this.selectedSegment());
  protected readonly hasLottery = computed(() => !!this.rewardsUsers().usingLottery.length);
  /**
   * The lottery tab is left out while nobody has contributed through the lottery.
   */
  protected readonly segments = computed((): UsersSegment[] => {
    if (!this.hasLottery()) return ['active_users', 'unRegistered_users'];
    return ['active_users', 'lottery_users', 'unRegistered_users'];
  });
  /**
   * Switches the whole screen between two modes: checkboxes with the bar and the send button, or
   * plain rows with the contributed amount.
   */
  protected readonly canSelect = computed(() => this.segment() === 'unRegistered_users');
  /**
   * The contribution is optional in this type, because the lists share one template and people who
   * don't take part yet have no amount.
   */
  protected readonly members = computed((): (Contact & Partial<Contributor>)[] => {
    const { usingMembers, usingLottery, notUsingMembers } = this.rewardsUsers();
    const lists = {
      active_users: usingMembers,
      lottery_users: usingLottery,
      unRegistered_users: notUsingMembers,
    };
    return lists[this.segment()];
  });
  private readonly invitableIds = computed(() =>
    this.rewardsUsers().notUsingMembers.map(({ userAccountId }) => userAccountId),
  );

  /** The ids of the selected members who can be invited. */
  private readonly promptIds = computed(() => this.invitableIds().filter((id) => this.selectedIds().has(id)));
  /**
   * Counts the ids to be prompted, not the stored ones. If the parent holds 1, 2 and 9 but only 1,
   * 2 and 3 can be invited, the count is 2.
   */
  protected readonly selectedCount = computed(() => this.promptIds().length);

  /**
   * Required inputs have their values by now, which they don't in a constructor.
   */
  async ngOnInit(): Promise<void> {
    if (!this.selectAndSend()) return;
    // Has to come before sending, because the ids for the modal are computed from the selection at
    // that moment.
    this.selectEverybody();
    await this.sendNotication();
  }

  /** When the member was added to the club, or 0 if the club has no record of them. */
  protected memberSince({ address }: { address?: Contact['address'] | null }): number {
    // A missing or negative timestamp becomes 0, which the template treats as false, so the row
    // shows no date.
    return Math.max(0, address?.createdTimestamp ?? 0);
  }

  /**
   * Tracking by id keeps a row tied to its member when the list changes. The scroller also relies
   * on each row being 60 pixels high, so its itemSize and the height in the styles have to change
   * together.
   */
  protected readonly trackById = (index: number, member?: Contact) => member?.userAccountId ?? index;

  /**
   * Accepts only a tab that is offered at the moment, because the event's value is untyped.
   */
  protected segmentChanged(value: unknown): void {
    const newSegment = this.segments().find((segment) => segment === value);
    if (newSegment) {
      this.segment.set(newSegment);
    }
  }

  protected setSelected({ userAccountId }: Contact, isSelected: boolean): void {
    // Works on a copy, because a signal compares by reference: putting the same set back after
    // changing it would notify nobody, and the count would stay as it was.
    const selectedIds = new Set(this.selectedIds());
    if (isSelected) {
      selectedIds.add(userAccountId);
    } else {
      selectedIds.delete(userAccountId);
    }
    this.selection().set(selectedIds);
  }

  /** Selects everybody, or nobody if all are selected already. */
  protected selectAll(): void {
    // Comparing the counts is enough, because the counted ids are a subset of those that can be
    // invited. With three people, 2 selected leads to selecting all, and 3 to clearing.
    const areAllSelected = this.selectedCount() === this.invitableIds().length;
    if (areAllSelected) {
      // This also drops stored ids of people who are no longer in the list.
      this.selection().set(new Set());
    } else {
      this.selectEverybody();
    }
  }

  private selectEverybody(): void {
    // Replaces the stored set instead of adding to it, so only ids from the current list remain.
    this.selection().set(new Set(this.invitableIds()));
  }

  protected async sendNotication(): Promise<void> {
    // The ids are read at this moment, so ticks that change later don't affect a modal that is
    // already open.
    const inputs = { promptIds: this.promptIds(), currentClub: this.currentClub() };
    await this.modals.open(rewardsPromptModal, inputs, { mode: 'ios', canDismiss: true });
  }
}
