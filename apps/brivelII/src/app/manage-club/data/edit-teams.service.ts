import { Service } from '@angular/core';

/** Remembers in which section or group the next new team is created. -1 means that none was chosen. */
@Service()
export class EditTeamsService {
  selectedContactLabel = -1;
}
