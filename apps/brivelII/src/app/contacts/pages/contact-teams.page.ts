import { Component } from '@angular/core';
import { ionic } from '@app/shared/ionic';

/** An empty page for a developer's experiments. */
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
