import { Component, computed, inject, input, type OnInit, signal } from '@angular/core';
import { broadcastComposer } from '@app/chats/chats.screens';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubRolesService } from '@app/contacts/data/club-roles.service';
import { PaymentCenterService } from '@app/payments/invoices/data/payment-center.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import { ageOf, fullName, isLive, labelsById } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import {
  type GuardianReview,
  type MissingGuardianRole,
  reviewGuardians,
  type UnneededGuardianRole,
} from '../data/guardian-review';
import { familyLinks } from '../members-center.screens';

const problemKinds = ['guardiansNotLinked', 'guardiansLinksNoDep', 'depWithNoGuardian'] as const;
type ProblemKind = (typeof problemKinds)[number];

const columnHeads: Record<ProblemKind, string[]> = {
  guardiansNotLinked: ['guardian', 'child', 'team'],
  guardiansLinksNoDep: ['guardian', 'team'],
  depWithNoGuardian: ['child', 'teams'],
};

interface ProblemRow {
  key: string;
  /** The texts of the row, in the order of `columnHeads`. */
  cells: string[];
  actions: { text: string; values?: object; run: () => unknown }[];
}

/**
 * Finds guardians who aren't on the teams of their children, and children without a guardian, and offers to correct
 * this.
 */
@Component({
  selector: 'app-review-guardians',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  templateUrl: './review-guardians.page.html',
  styles: `
    .entry {
      display: flex;
      align-items: center;
      gap: var(--space-4);
    }
    .entry > div {
      flex: 1;
      display: grid;
      gap: var(--space-1);
    }
    .entry strong {
      font: var(--kit-title);
    }
    .scroll {
      overflow-x: auto;
    }
    .end {
      text-align: end;
    }
  `,
})
export class ReviewGuardiansComponent extends ModalScreen<void> implements OnInit {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly centre = inject(PaymentCenterService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly roles = inject(ClubRolesService);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);

  readonly members = input.required<Contact[]>();
  readonly currentClub = input.required<ClubRecord>();
  readonly contactLabels = input.required<ContactLabel[]>();

  protected readonly problemKinds = problemKinds;
  /** The open list. Empty for the summary. */
  protected readonly review = signal<ProblemKind | ''>('');
  /** The lists as they were opened. Corrected entries stay visible with a mark. */
  protected readonly lists = signal<GuardianReview | undefined>(undefined);
  protected readonly guardians = computed(() => this.lists()?.guardians);
  protected readonly hasNoProblems = computed(() => {
    const lists = this.lists();
    return !!lists && problemKinds.every((kind) => !lists[kind].length);
  });
  protected readonly working = signal<ReadonlySet<string>>(new Set());
  protected readonly done = signal<ReadonlySet<string>>(new Set());
  protected readonly resolveAllWorking = signal(false);
  protected readonly hasUnresolvedRows = computed(() => this.rows().some(({ key }) => !this.done().has(key)));

  protected readonly columnHeads = computed(() => {
    const kind = this.review();
    return kind ? columnHeads[kind] : [];
  });
  protected readonly rows = computed<ProblemRow[]>(() => {
    const lists = this.lists();
    const kind = this.review();
    if (!lists || !kind) return [];
    if (kind === 'guardiansNotLinked') return lists[kind].map((entry) => this.createMissingRoleRow(entry));
    if (kind === 'guardiansLinksNoDep') return lists[kind].map((entry) => this.createUnneededRoleRow(entry));

    const labels = labelsById(this.contactLabels());
    return lists[kind].map((member) => ({
      key: `child ${member.userAccountId}`,
      cells: [
        this.nameWithAge(member),
        member.addressLabels
          .filter(isLive)
          .flatMap(({ contactLabelId }) => labels.get(contactLabelId)?.name ?? [])
          .join(', '),
      ],
      actions: [{ text: 'guardianReview.review', run: () => this.reviewChild(member) }],
    }));
  });

  ngOnInit(): void {
    // This can take a moment in a large club, so the placeholders are rendered first.
    setTimeout(() => this.findProblems());
  }

  protected doReview(kind: ProblemKind): void {
    this.findProblems();
    this.review.set(kind);
  }

  /** Returns to the summary, which no longer contains the corrected entries. */
  protected returnToSummary(): void {
    this.findProblems();
    this.review.set('');
  }

  protected async resolveAll(): Promise<void> {
    const kind = this.review();
    const open = this.rows().filter(({ key }) => !this.done().has(key));
    if (kind === 'depWithNoGuardian') {
      const keys = new Set(open.map(({ key }) => key));
      return this.writeToMembers(
        (this.lists()?.depWithNoGuardian ?? []).filter((one) => keys.has(`child ${one.userAccountId}`)),
      );
    }

    const question = this.language.text(`guardianReview.${kind}.allText`, { count: open.length });
    if (!(await this.alerts.confirm(`guardianReview.${kind}.all`, question, 'Yes'))) return;

    this.resolveAllWorking.set(true);
    try {
      // Each row is calculated again after the previous one was corrected, because its actions may have changed.
      // Otherwise somebody could lose their last role in the club.
      for (const { key } of open) {
        await this.rows()
          .find((row) => row.key === key)
          ?.actions[0]?.run();
      }
    } finally {
      this.resolveAllWorking.set(false);
    }
  }

  protected async reviewChild(member: Contact): Promise<void> {
    const way = await this.sheets.ask(fullName(member), {
      prompt: 'guardianReview.prompt',
      link: 'guardianReview.link',
    });
    if (way === 'prompt') {
      await this.writeToMembers([member]);
    }
    if (way !== 'link') return;

    await this.modals.open(
      familyLinks,
      {
        userAccountId: member.userAccountId,
        currentClub: this.currentClub(),
        members: this.members(),
        contactLabels: this.contactLabels(),
      },
      { cssClass: 'modal-fullscreen-center', hasPageStack: true },
    );
    const { addressBookId } = this.currentClub();
    const members = await firstDefinedValue(this.centre.getMembers(true));
    this.latestMembers.set(members);
    const isOpen = reviewGuardians(members, this.contactLabels(), addressBookId).depWithNoGuardian.some(
      ({ userAccountId }) => userAccountId === member.userAccountId,
    );
    if (!isOpen) {
      this.done.update((done) => new Set([...done, `child ${member.userAccountId}`]));
    }
  }

  private async writeToMembers(members: Contact[]): Promise<void> {
    await this.modals.open(broadcastComposer, {
      sendType: 'broadcast',
      showChoice: false,
      isModal: true,
      recipientUserAccounts: members,
      suggestedMessage: this.language.text('guardianReview.message', {
        club: this.currentClub().title ?? '',
      }),
    });
  }

  private findProblems(): void {
    const { addressBookId } = this.currentClub();
    this.lists.set(
      reviewGuardians(this.latestMembers() ?? this.members(), this.contactLabels(), addressBookId),
    );
    this.done.set(new Set());
  }

  private readonly latestMembers = signal<Contact[] | undefined>(undefined);
  private readonly membersById = computed(
    () => new Map((this.latestMembers() ?? this.members()).map((member) => [member.userAccountId, member])),
  );

  private createMissingRoleRow({ guardian, dependant, contactLabel }: MissingGuardianRole): ProblemRow {
    const key = `${guardian.userAccountId} ${dependant.userAccountId} ${contactLabel.contactLabelId}`;
    return {
      key,
      cells: [fullName(guardian), this.nameWithAge(dependant), contactLabel.name],
      actions: [
        {
          text: 'guardianReview.add',
          run: () => this.runAction(key, () => this.addGuardianRole(guardian, contactLabel)),
        },
      ],
    };
  }

  private createUnneededRoleRow({
    guardian,
    contactLabel,
    role,
    childTeam,
  }: UnneededGuardianRole): ProblemRow {
    const key = `${guardian.userAccountId} ${contactLabel.contactLabelId}`;
    const remove = () => this.removeRole(guardian, contactLabel, role.addressLabelId);
    const { addressLabels } = this.membersById().get(guardian.userAccountId) ?? guardian;
    // Roles from previous seasons don't count, because they give no access to the club.
    const isHere = (id: number) => this.contactLabels().some((label) => label.contactLabelId === id);
    const places = addressLabels.filter((one) => isLive(one) && isHere(one.contactLabelId));
    const isOnly = places.length < 2;
    // The new role is added before the old one is removed. Without any role, the guardian would lose access to the
    // club.
    const move = async () => !!childTeam && (await this.addGuardianRole(guardian, childTeam)) && remove();
    return {
      key,
      cells: [fullName(guardian), contactLabel.name],
      actions: !isOnly
        ? [{ text: 'guardianReview.remove', run: () => this.runAction(key, remove) }]
        : [
            ...(childTeam
              ? [
                  {
                    text: 'guardianReview.move',
                    values: { team: childTeam.name },
                    run: () => this.runAction(key, move),
                  },
                ]
              : []),
            { text: 'guardianReview.keep', run: () => this.runAction(key, async () => true) },
          ],
    };
  }

  private nameWithAge(member: Contact): string {
    const age = ageOf(member.dob);
    return age === 'Unknown' ? fullName(member) : `${fullName(member)} (${age})`;
  }

  private async runAction(key: string, work: () => Promise<boolean>): Promise<void> {
    this.working.update((working) => new Set([...working, key]));
    const isDone = await work();
    this.working.update((working) => new Set([...working].filter((one) => one !== key)));
    if (isDone) {
      this.done.update((done) => new Set([...done, key]));
    }
  }

  private async addGuardianRole(
    { userAccountId }: Contact,
    { contactLabelId }: ContactLabel,
  ): Promise<boolean> {
    const role = (await this.roles.getRoles()).find(
      ({ name, isPlayer, isManager }) => name === 'Guardian' && !isPlayer && !isManager,
    );
    const added =
      role && (await this.roles.addLabel(userAccountId, contactLabelId, role.clubRoleId, {}, false));
    if (!role) {
      void this.toasts.presentToast('guardianReview.noRole');
    }
    return !!added && this.reloadMember(userAccountId);
  }

  private async removeRole(
    { userAccountId }: Contact,
    { contactLabelId }: ContactLabel,
    addressLabelId: number,
  ): Promise<boolean> {
    const isGone = await this.roles.unLabelUser(userAccountId, contactLabelId, addressLabelId);
    return isGone && this.reloadMember(userAccountId);
  }

  private async reloadMember(userAccountId: number): Promise<true> {
    await this.addressBook.getMissingContact(userAccountId, true);
    this.latestMembers.set(await firstDefinedValue(this.centre.getMembers(true)));
    return true;
  }
}
