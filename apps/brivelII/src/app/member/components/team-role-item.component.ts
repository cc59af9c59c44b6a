import { Component, computed, inject, input, output } from '@angular/core';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { ClubRole, ContactLabel } from '@common/wire/contacts';
import type { SelectCustomEvent } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';

/** Clubs have these from the start; one that was dropped comes back when somebody is given it. */
const usual: Omit<ClubRole, 'clubRoleId'>[] = [
  { name: 'Player', isManager: false, isPlayer: true },
  { name: 'Manager', isManager: true, isPlayer: false },
  { name: 'Coach', isManager: true, isPlayer: false },
  { name: 'Guardian', isManager: false, isPlayer: false },
];

/** One team or group, and what a member is there. */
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
  /** In the order in which the member got them. */
  readonly usersAddressLabelRoles = input.required<ClubRole[]>();
  readonly disabled = input(false);

  readonly addLabel = output<ContactLabel>();
  readonly updateLabel = output<{ contactLabel: ContactLabel; role: ClubRole }>();
  readonly removeLabel = output<ContactLabel>();

  protected readonly role = computed(() => this.usersAddressLabelRoles()[0]);
  protected readonly others = computed(() =>
    this.usersAddressLabelRoles()
      .slice(1)
      .map(({ name }) => this.names.nameOf(name))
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

    // It shows what holds; the new role comes back once it is saved.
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
