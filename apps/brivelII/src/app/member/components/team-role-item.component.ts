import { Component, computed, inject, input, output } from '@angular/core';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { ClubRole, ContactLabel } from '@common/wire/contacts';
import type { SelectCustomEvent } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';

/** The roles that every club has. If a club has deleted one, it is created again when a member gets it. */
const usual: Omit<ClubRole, 'clubRoleId'>[] = [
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
  protected readonly names = inject(RoleNamesService);

  readonly contactLabel = input.required<ContactLabel>();
  readonly clubRoles = input.required<ClubRole[]>();
  /** The member's roles on this team, in the order in which they got them. */
  readonly usersAddressLabelRoles = input.required<ClubRole[]>();
  readonly disabled = input(false);

  readonly addLabel = output<ContactLabel>();
  readonly updateLabel = output<{ contactLabel: ContactLabel; role: ClubRole }>();
  readonly removeLabel = output<ContactLabel>();

  protected readonly role = computed(() => this.usersAddressLabelRoles()[0]);
  protected readonly others = computed(() =>
    this.usersAddressLabelRoles()
      .slice(1)
      .map(({ name }) => this.names.translateRoles(name))
      .join(', '),
  );
  protected readonly roles = computed(() => {
    const roles = this.clubRoles();
    const missing = usual.filter(({ name }) => !roles.some((role) => role.name === name));
    return [...roles, ...missing.map((role) => ({ clubRoleId: -1, ...role }))];
  });

  protected choose(event: SelectCustomEvent<string>): void {
    const wanted = event.detail.value;
    const current = this.role()?.name;
    if (wanted === current) return;

    // Shows the current role until the new one is saved.
    event.target.value = current;
    const contactLabel = this.contactLabel();
    const role = this.roles().find(({ name }) => name === wanted);
    if (role) {
      this.updateLabel.emit({ contactLabel, role });
    } else {
      this.removeLabel.emit(contactLabel);
    }
  }
}
