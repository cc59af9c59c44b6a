/*
 * Lets an administrator change a member's role, title and extra rights, and closes with the saved
 * contact. The form is filled from the contact that was passed in, and each edit is applied to the
 * shown choice and recorded in a separate set of changes. Saving loads the contact again and puts
 * only the recorded changes on top of it, so the shown choice itself is never sent. The webmaster
 * right is kept apart from the choice, with its own flag for whether it was changed.
 */
import { Component, computed, inject, input, linkedSignal, type OnInit, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import {
  fixtureRoles,
  type RoleChoice,
  roleChoiceOf,
  type SpecialRole,
  specialRoles,
} from '@app/member/data/club-roles';
import { SpecialRolesService } from '@app/member/data/special-roles.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { FormScreen } from '@app/shared/form-screen';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { rightsOf } from '@common/rights';
import type { Contact } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * Leaves out `manages`, because no edit on this page sets it. It is worked out from the member's
 * rights when saving.
 */
type RoleChanges = Partial<Omit<RoleChoice, 'manages'>>;

/** Edits a member's role and rights in the club. */
@Component({
  selector: 'app-edit-club-roles',
  imports: [ionic, ModalHeadComponent, TranslatePipe, UserImageComponent],
  templateUrl: './edit-club-roles.page.html',
  styleUrl: './edit-club-roles.page.css',
})
export class EditClubRolesPage extends FormScreen<Contact> implements OnInit {
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  private readonly language = inject(LanguageService);
  private readonly roles = inject(SpecialRolesService);

  readonly contact = input.required<Contact>();

  protected readonly specialRoles = specialRoles;
  protected readonly fixtureRoles = fixtureRoles;
  protected readonly extraRights = ['webmaster', 'socialMedia'] as const;

  /**
   * Can be edited like a signal, but starts again from the contact whenever that input changes.
   */
  protected readonly choice = linkedSignal(() => {
    const { address, voucherAdministrator } = this.contact();
    return roleChoiceOf(address.clubAccesses ?? {}, { isAdministrator: !!voucherAdministrator });
  });
  /**
   * Tells an untouched webmaster right from an edited one, so that saving can keep the stored
   * value if nobody changed it here.
   */
  private readonly isWebmasterChanged = signal(false);
  protected readonly isWebmaster = linkedSignal(() => !!this.contact().address.isWebmaster);
  /** The fields that were changed on this page. All others show the stored record. */
  private readonly changes = signal<RoleChanges>({});
  protected readonly hasChanges = signal(false);
  protected readonly isNew = computed(() => {
    const { address, voucherAdministrator } = this.contact();
    return !voucherAdministrator && !address.clubAccesses && !address.isWebmaster;
  });
  /** Whether the person has edited the title. Until then, it changes with the role. */
  private doneRoleOnce = false;

  /**
   * Calculated from the stored contact, not from `choice`, so the badges don't follow unsaved
   * edits. Until the labels arrive, an empty list is used.
   */
  private readonly rights = computed(() => rightsOf(this.contact(), this.labels() ?? []));
  /**
   * Shows only the highest role, but adds the payment badge independently. For example, a club
   * admin who is also a team manager and has `noPayments` gets "admin" and "noPayments".
   */
  protected readonly badges = computed(() => {
    const rights = this.rights();
    const badges: string[] = [];
    if (rights.clubAdmin) {
      badges.push('admin');
    } else if (rights.sectionManager) {
      badges.push('sectionManager');
    } else if (rights.subSectionManager) {
      badges.push('subSectionManager');
    } else if (rights.isTeamManager) {
      badges.push('teamManager');
    }
    if (rights.noPayments) {
      badges.push('noPayments');
    }
    return badges;
  });

  ngOnInit(): void {
    // The required input can't be read before it is set, so this can't happen in a constructor. A
    // stored title that equals its role's default counts as not edited, and still changes with the
    // role.
    const { title, specialRole } = this.choice();
    this.doneRoleOnce = !!title && title !== this.defaultTitleOf(specialRole);
  }

  protected keepTypedTitle(): void {
    this.doneRoleOnce = true;
  }

  private defaultTitleOf(role: SpecialRole | undefined): string {
    return role ? this.language.text(`clubTools.roles.refs.${role}.title`) : '';
  }

  protected changeChoice(change: RoleChanges): void {
    // Read this before applying the change, or the old and new role would always be equal.
    const previousRole = this.choice().specialRole;
    this.applyChange(change);
    const { specialRole: newRole } = this.choice();
    const isNewRole = newRole !== previousRole;
    if (isNewRole && !this.doneRoleOnce) {
      this.applyChange({ title: this.defaultTitleOf(newRole) });
    }
    this.hasChanges.set(true);
  }

  /**
   * Updates both what the page shows and what will be saved. A field that is missing in `changes`
   * would be lost on saving.
   */
  private applyChange(change: RoleChanges): void {
    this.choice.update((choice) => ({ ...choice, ...change }));
    this.changes.update((changes) => ({ ...changes, ...change }));
  }

  protected toggleExtraRight(right: 'webmaster' | 'socialMedia', isOn: boolean): void {
    if (right === 'socialMedia') {
      this.changeChoice({ socialMedia: isOn });
      return;
    }
    this.isWebmaster.set(isOn);
    // This right isn't part of `RoleChoice`, so it doesn't go through `changeChoice()`, which
    // would otherwise set `hasChanges`.
    this.isWebmasterChanged.set(true);
    this.hasChanges.set(true);
  }

  protected hasExtraRight(right: 'webmaster' | 'socialMedia'): boolean {
    return right === 'webmaster' ? this.isWebmaster() : this.choice().socialMedia;
  }

  protected readonly saveChanges = new Task(async () => {
    const latestContact = await this.roles.loadLatestContact(this.contact().userAccountId);
    if (!latestContact) return;

    // Another administrator may have changed the other fields meanwhile, so only change those of this page.
    const { address, voucherAdministrator } = latestContact;
    const latestChoice = roleChoiceOf(address.clubAccesses ?? {}, {
      isAdministrator: !!voucherAdministrator,
    });
    // The order matters, because later entries win. For example, if only the title was edited here
    // and somebody else has switched on `socialMedia`, the result has the new title and keeps
    // `socialMedia` on.
    const choice = { ...latestChoice, ...this.changes(), manages: this.rights().isTeamManager };
    const isWebmaster = this.isWebmasterChanged() ? this.isWebmaster() : !!address.isWebmaster;
    const savedContact = await this.roles.saveChanges(latestContact, choice, isWebmaster);
    // If saving fails, the page stays open and keeps its changes.
    if (savedContact) {
      await this.close(savedContact);
    }
  });
}
