import { Component } from '@angular/core';
import { ionic } from '@app/shared/ionic';

/** A place for what a developer tries out. */
@Component({
  selector: 'app-teams',
  imports: [ionic],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-title><h1>teams</h1></ion-title>
      </ion-toolbar>
    </ion-header>
    <ion-content />
  `,
})
export class ContactTeamsPage {}
