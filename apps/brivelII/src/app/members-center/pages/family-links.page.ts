import {
  afterRenderEffect,
  Component,
  computed,
  DestroyRef,
  type ElementRef,
  inject,
  input,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { PaymentCenterService } from '@app/payments/invoices/data/payment-center.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import {
  fullName,
  isDeletedMember,
  isInCurrentSeason,
  isLive,
  labelsById,
  relativeIds,
} from '@common/members';
import { isOfficer } from '@common/rights';
import type { Contact, ContactLabel, UserRelation } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { FamilyLinksService } from '../data/family-links.service';
import { familyLinkOptions, familyRelationEditor } from '../members-center.screens';

type Side = 'guardian' | 'dependant';

interface FamilyLink {
  id: string;
  /** Whether the relative is the member's guardian or dependant. */
  side: Side;
  relative: Contact;
  relation: UserRelation;
}

/** Shows a member between their guardians and dependants, and edits these links. */
@Component({
  selector: 'app-family-links',
  imports: [ionic, ModalHeadComponent, TranslatePipe, UserImageComponent],
  templateUrl: './family-links.page.html',
  styleUrl: './family-links.page.css',
})
export class FamilyLinksComponent extends ModalScreen<void> {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly families = inject(FamilyLinksService);
  private readonly modals = inject(ModalService);
  protected readonly roles = inject(RoleNamesService);
  private readonly stack = inject(IonNav, { optional: true });

  readonly userAccountId = input.required<number>();
  readonly currentClub = input.required<ClubRecord>();
  readonly members = input.required<Contact[]>();
  readonly contactLabels = input.required<ContactLabel[]>();

  /** All members with the latest changes. */
  private readonly latestMembers = toSignal(inject(PaymentCenterService).getMembers(true));
  private readonly allMembers = computed(() => this.latestMembers() ?? this.members());
  private readonly membersById = computed(
    () => new Map(this.allMembers().map((one) => [one.userAccountId, one])),
  );
  /** The members who can be linked. */
  private readonly candidates = computed(() => {
    const ids = new Set(this.members().map(({ userAccountId }) => userAccountId));
    return this.allMembers().filter(({ userAccountId }) => ids.has(userAccountId));
  });
  protected readonly contact = computed(() => this.membersById().get(this.userAccountId()));
  protected readonly guardians = computed(() => this.familyLinksOn('guardian'));
  protected readonly dependants = computed(() => this.familyLinksOn('dependant'));

  private readonly family = viewChild<ElementRef<HTMLElement>>('family');
  private readonly memberCard = viewChild<ElementRef<HTMLElement>>('own');
  protected readonly lines = signal<{ id: string; path: string; link: FamilyLink }[]>([]);

  constructor() {
    super();
    const resizes = new ResizeObserver(() => this.drawLines());
    afterRenderEffect(() => {
      this.guardians();
      this.dependants();
      const element = this.family()?.nativeElement;
      if (element) {
        resizes.observe(element);
      }
      this.drawLines();
    });
    inject(DestroyRef).onDestroy(() => resizes.disconnect());
  }

  protected async openRelative({ userAccountId }: Contact): Promise<void> {
    await this.stack?.push(FamilyLinksComponent, {
      userAccountId,
      currentClub: this.currentClub(),
      members: this.members(),
      contactLabels: this.contactLabels(),
    });
  }

  protected async connect(side: Side): Promise<void> {
    const member = this.contact();
    if (side === 'guardian') {
      await this.editNewRelation(member, undefined, { guardian: true });
    } else {
      await this.editNewRelation(undefined, member, {});
    }
  }

  protected async lineClicked(event: Event, link: FamilyLink): Promise<void> {
    const member = this.contact();
    const choice = await this.modals.open(familyLinkOptions, {}, { openedBy: event });
    if (!choice || !member) return;
    const [guardian, dependant] =
      link.side === 'guardian' ? [link.relative, member] : [member, link.relative];
    if (choice === 'remove') {
      await this.removeLink(guardian, dependant);
    } else {
      await this.editNewRelation(dependant, guardian, link.relation);
    }
  }

  private async editNewRelation(
    dependant: Contact | undefined,
    guardian: Contact | undefined,
    relationship: Partial<UserRelation>,
  ): Promise<void> {
    const inputs = { dependant, guardian, relationship, members: this.candidates() };
    const link = await this.modals.open(familyRelationEditor, inputs, { cssClass: 'editRelationship' });
    if (link) {
      await this.families.saveLink(link);
    }
  }

  private async removeLink(guardian: Contact, dependant: Contact): Promise<void> {
    if (
      !this.staysInClubWithout(guardian, dependant) &&
      !(await this.alerts.confirm(
        'familyLinks.noGroups',
        'familyLinks.noGroupsText',
        'contactsImport.continue',
      ))
    ) {
      return;
    }
    const question = this.language.text('familyLinks.removeText', {
      guardian: fullName(guardian),
      dependant: fullName(dependant),
    });
    const isMeant = await this.alerts.confirm('familyLinks.removeTitle', question, 'Yes', 'No');
    if (isMeant) {
      await this.families.removeLink(guardian.userAccountId, dependant.userAccountId);
    }
  }

  /**
   * Whether the guardian stays in the club if this link is removed. Guardians without another child, a team or an
   * office don't.
   */
  private staysInClubWithout(guardian: Contact, dependant: Contact): boolean {
    const labels = labelsById(this.contactLabels().filter(isInCurrentSeason));
    const { addressLabels, dependants } = guardian;
    const hasOthers = relativeIds(dependants, this.currentClub().addressBookId).some((id) => {
      const other = this.membersById().get(id);
      return id !== dependant.userAccountId && !(other && isDeletedMember(other));
    });
    const isOnTeam = addressLabels.some((place) => isLive(place) && labels.has(place.contactLabelId));
    return isOnTeam || hasOthers || isOfficer(guardian);
  }

  private familyLinksOn(side: Side): FamilyLink[] {
    const member = this.contact();
    const { addressBookId } = this.currentClub();
    const relations = side === 'guardian' ? member?.guardians : member?.dependants;
    return relativeIds(relations, addressBookId).flatMap((id) => {
      const relative = this.membersById().get(id);
      const relation = relations?.[addressBookId]?.[id];
      if (!relative || !relation || isDeletedMember(relative)) return [];
      return { id: `${side[0]}_${id}`, side, relative, relation };
    });
  }

  /** Draws a line from each relative to the member's card. */
  private drawLines(): void {
    const family = this.family()?.nativeElement;
    const own = this.memberCard()?.nativeElement;
    if (!family || !own || !family.clientWidth) return;

    const frame = family.getBoundingClientRect();
    const card = own.getBoundingClientRect();
    const middle = card.left + card.width / 2 - frame.left;
    const lines = [...this.guardians(), ...this.dependants()].flatMap((link) => {
      const chip = family.querySelector(`#${link.id}`)?.getBoundingClientRect();
      if (!chip) return [];

      const isAbove = link.side === 'guardian';
      const x = chip.left + chip.width / 2 - frame.left;
      const from = (isAbove ? chip.bottom : chip.top) - frame.top;
      const to = (isAbove ? card.top : card.bottom) - frame.top;
      const bend = (from + to) / 2;
      return { id: link.id, link, path: `M${x} ${from}C${x} ${bend} ${middle} ${bend} ${middle} ${to}` };
    });
    const isSame =
      JSON.stringify(lines.map(({ path }) => path)) === JSON.stringify(this.lines().map(({ path }) => path));
    if (!isSame || lines.some(({ link }, at) => link !== this.lines()[at]?.link)) {
      this.lines.set(lines);
    }
  }
}
