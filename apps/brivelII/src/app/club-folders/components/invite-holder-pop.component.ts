import { NgComponentOutlet } from '@angular/common';
import { Component, inject, resource } from '@angular/core';
import { AREA_SLOTS } from '@app/area-slots';

/** The way into the club, to share it with members. */
@Component({
  selector: 'app-invite-holder-pop',
  imports: [NgComponentOutlet],
  template: `
    @for (panel of panels.value(); track panel) {
      <ng-container [ngComponentOutlet]="panel" />
    }
  `,
})
export class InviteHolderPopComponent {
  private readonly slots = inject(AREA_SLOTS);

  protected readonly panels = resource({
    loader: () => Promise.all(this.slots.flatMap(({ home }) => home?.invite?.() ?? [])),
  });
}
