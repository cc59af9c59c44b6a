import { Injectable } from '@angular/core';

/** Remembers in which section or group the next new team is created. -1 means that none was chosen. */
@Injectable({ providedIn: 'root' })
export class EditTeamsService {
  selectedContactLabel = -1;
}
