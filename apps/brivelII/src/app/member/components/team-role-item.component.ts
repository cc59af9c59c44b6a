import { Component, computed, inject, input, output } from '@angular/core';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { ClubRole, ContactLabel } from '@common/wire/contacts';
import type { SelectCustomEvent } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';

/** The roles that every club has. If a club has deleted one, it is created again when a member gets it. */
const DEFAULT_ROLES: Omit<ClubRole, 'clubRoleId'>[] = [
  { name: 'Player', isManager: false, isPlayer: true },
  { name: 'Manager', isManager: true, isPlayer: false },
  { name: 'Coach', isManager: true, isPlayer: false },
  { name: 'Guardian', isManager: false, isPlayer: false },
];

/** A team or group, with the member's role in it. */
@Component({
  selector: 'app-teams-role-item',
  imports: [ionic, TranslatePipe],
  templateUrl: './team-role-item.component.html',
  styleUrl: './team-role-item.component.css',
  host: { '[class.section]': 'contactLabel().displayAddressBook', '[class.on]': '!!role()' },
})
export class TeamRoleItemComponent {
  protected readonly roles = inject(RoleNamesService);

  readonly contactLabel = input.required<ContactLabel>();
  readonly clubRoles = input.required<ClubRole[]>();
  /** The member's roles on this team, in the order in which they got them. */
  readonly usersAddressLabelRoles = input.required<ClubRole[]>();
  readonly disabled = input(false);

  readonly addLabel = output<ContactLabel>();
  readonly updateLabel = output<{ contactLabel: ContactLabel; role: ClubRole }>();
  readonly removeLabel = output<ContactLabel>();

  /** The role that the member got first. It is the one that can be changed here. */
  protected readonly role = computed(() => this.usersAddressLabelRoles()[0]);
  protected readonly otherRoleNames = computed(() => {
    const otherRoles = this.usersAddressLabelRoles().slice(1);
    return otherRoles.map(({ name }) => this.roles.translateRoles(name)).join(', ');
  });
  /** The club's roles, and the default roles that it has deleted. */
  protected readonly availableRoles = computed(() => {
    const clubRoles = this.clubRoles();
    const deletedRoles = DEFAULT_ROLES.filter(
      (defaultRole) => !clubRoles.some(({ name }) => name === defaultRole.name),
    );
    return [...clubRoles, ...deletedRoles.map((role) => ({ clubRoleId: -1, ...role }))];
  });

  /** Asks the page to change the member's role, or to take them off the team if no role is selected. */
  protected changeRole(event: SelectCustomEvent<string>): void {
    const selectedName = event.detail.value;
    const currentName = this.role()?.name;
    if (selectedName === currentName) return;

    // Shows the current role until the new one is saved.
    event.target.value = currentName;
    const contactLabel = this.contactLabel();
    const selectedRole = this.availableRoles().find(({ name }) => name === selectedName);
    if (selectedRole) {
      this.updateLabel.emit({ contactLabel, role: selectedRole });
    } else {
      this.removeLabel.emit(contactLabel);
    }
  }
}
