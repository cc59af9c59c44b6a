/*
 * Shows one button per role and marks the selected one, both visually and with `aria-pressed`. The
 * component keeps no selection of its own: a click only emits the role, and the mark moves once
 * the parent passes a new `selectedRole`.
 */
import { Component, input, output } from '@angular/core';

interface Role {
  name: string;
  initial: string;
}

@Component({
  selector: 'app-role-chooser',
  template: `
    @for (role of roles(); track role.name) {
      <button
        type="button"
        [class.active]="isSelectedRole(role)"
        [attr.aria-pressed]="isSelectedRole(role)"
        (click)="selectRole($event, role)"
      >
        <b>{{ role.initial }}</b> {{ role.name }}
      </button>
    }
  `,
  styles: `
    :host {
      display: flex;
      flex-wrap: wrap;
      gap: var(--space-2);
    }
    button {
      display: flex;
      align-items: center;
      gap: 6px;
      min-block-size: var(--touch);
      padding-inline: var(--space-3);
      border-radius: var(--radius-control);
      background: var(--card);
      box-shadow: inset 0 0 0 1.5px var(--line-strong);
      font: var(--text-small);
    }
    b {
      font: var(--kit-title);
    }
    .active {
      background: var(--first-tint);
      box-shadow: inset 0 0 0 2.5px var(--first-text);
      font-weight: 650;
    }
  `,
})
export class RoleChooserComponent {
  readonly roles = input.required<Role[]>();
  readonly selectedRole = input<Role>();
  readonly roleSelected = output<Role>();

  protected isSelectedRole(role: Role): boolean {
    // Compares names rather than objects, so an equal copy of a role also counts as selected.
    // Without a selection, no button is marked.
    return role.name === this.selectedRole()?.name;
  }

  protected selectRole(event: Event, role: Role): void {
    // Keeps the click from also triggering handlers on elements around the chooser.
    event.stopPropagation();
    this.roleSelected.emit(role);
  }
}
