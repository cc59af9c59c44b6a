/*
 * Derives one `position` value from the inputs and renders nothing if it is falsy. For managers, a
 * preferred position alone is enough to show the shirt, which then has no number on it.
 */
import { Component, computed, input } from '@angular/core';
import { ShirtComponent } from '@app/shared/components/shirt.component';
import type { Contact } from '@common/wire/contacts';

/** Shows the number on a member's shirt. Managers also see the position that the member prefers. */
@Component({
  selector: 'app-shirt-number',
  imports: [ShirtComponent],
  template: `
    @if (position(); as position) {
      @if (position.shirtNo || (isManager() && position.position)) {
        <span class="shirt"
          ><app-shirt /><b>{{ position.shirtNo }}</b></span
        >
        @if (isManager() && position.position) {
          <small class="clip">{{ position.position }}</small>
        }
      }
    }
  `,
  styleUrl: './shirt-number.component.css',
})
export class ShirtNumberComponent {
  readonly contact = input<Contact>();
  readonly player = input(true);
  readonly isManager = input(false);

  /**
   * This is false for someone who isn't a player, and undefined without a contact. Both hide the
   * shirt.
   */
  protected readonly position = computed(() => this.player() && this.contact()?.address.position);
}
