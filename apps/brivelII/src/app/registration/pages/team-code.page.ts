/*
 * Turns the characters typed into the code boxes into a team and moves on to the page for joining
 * it. The task reads the boxes, looks up the team and leaves code and team in the shared team
 * service before it navigates. An unknown code ends as an error of the task, which also sets
 * invalidCode.
 */
import { Component, computed, inject, viewChild } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { RequestError } from '@app/session/data/websocket.service';
import { CodeBoxesComponent } from '@app/shared/components/code-boxes.component';
import { TeamDataService } from '@app/shared/data/team-data.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import type { ViewDidEnter } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubEntranceService } from '../data/club-entrance.service';

/** Finds a team by the code that its manager has shared. */
@Component({
  selector: 'app-team-code',
  imports: [ionic, CodeBoxesComponent, TranslatePipe],
  templateUrl: './team-code.page.html',
  styleUrl: '../../shared/code-page.css',
})
export class TeamCodePage implements ViewDidEnter {
  private readonly entrance = inject(ClubEntranceService);
  private readonly language = inject(LanguageService);
  private readonly navigation = inject(NavController);
  private readonly teams = inject(TeamDataService);

  private readonly boxes = viewChild.required(CodeBoxesComponent);
  /**
   * Matches a single digit or a letter from a to s in either case, so "S" fits and "T" doesn't.
   */
  protected readonly CODE_PART_PATTERN = /[0-9a-s]/i;
  /** The code can have any length, because those of old teams are shorter. */
  protected readonly codeReady = computed(() => !!this.boxes().code());
  protected readonly invalidCode = computed(() => !!this.submmitTeamCode.error());

  protected readonly submmitTeamCode = new Task(async () => {
    // Capitals make no difference: "AB12" is looked up, stored and put into the route as "ab12".
    const code = this.boxes().code().toLowerCase();
    const team = await this.entrance.findTeam(code);
    if (!team) throw new RequestError(this.language.text('teamCodePage.unknown'));
    // Both fields are set before navigating, so they are in place when the next page opens.
    Object.assign(this.teams, { teamCode: code, teamData: team });
    await this.navigation.navigateForward(['/welcome/joinTeam', code]);
  });

  ionViewDidEnter(): void {
    this.boxes().focusFirstEmptyBox();
  }

  protected async goBack(): Promise<void> {
    await this.navigation.navigateBack('/welcome');
  }
}
