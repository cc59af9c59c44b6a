import { Injectable } from '@angular/core';
import type { TeamRegistrationData } from '@common/wire/registration';

/** Holds the club or team that a person is about to join, from page to page. */
@Injectable({ providedIn: 'root' })
export class TeamDataService {
  teamCode = '';
  teamData?: TeamRegistrationData;
}
