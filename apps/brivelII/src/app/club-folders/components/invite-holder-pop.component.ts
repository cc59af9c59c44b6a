import { NgComponentOutlet } from '@angular/common';
import { Component, inject } from '@angular/core';
import { AREA_SLOTS } from '@app/area-slots';
import { pagePart } from '@app/shared/data/page-part';

/** The way into the club, to share it with members. */
@Component({
  selector: 'app-invite-holder-pop',
  imports: [NgComponentOutlet],
  template: `
    @for (panel of panels(); track panel) {
      <ng-container [ngComponentOutlet]="panel" />
    }
  `,
})
export class InviteHolderPopComponent {
  private readonly slots = inject(AREA_SLOTS);

  protected readonly panels = pagePart(() =>
    Promise.all(this.slots.flatMap(({ home }) => home?.invite?.() ?? [])),
  );
}
