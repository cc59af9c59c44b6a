/** A match as Play-Cricket describes it. Numbers may be sent as text. An empty text means that there is no value. */
export interface CricketScorecard {
  home_team_id: Figure;
  away_team_id: Figure;
  home_club_name: string;
  away_club_name: string;
  home_team_name: string;
  away_team_name: string;
  away_club_id: Figure;
  /** "dd/MM/yyyy" */
  match_date: string;
  league_name: string;
  competition_name: string;
  ground_name: string;
  /** Says who won. Empty until the end of the match. */
  result_description: string;
  /** In a game of the type "Pairs", lost wickets cost runs. */
  game_type: string;
  innings: CricketInnings[];
  /** Whether this has just come from Play-Cricket, and isn't the club's copy. */
  justCalledAPI?: boolean;
}

export type Figure = string | number;

export interface CricketInnings {
  team_batting_id: Figure;
  runs: Figure;
  wickets: Figure;
  overs: Figure;
  /** All players of the side, including those who didn't bat. */
  bat: BattingRow[];
  bowl: BowlingRow[];
  fow: FallOfWicket[];
}

export interface BattingRow {
  batsman_id: Figure;
  batsman_name: string;
  how_out: 'did not bat' | 'not out' | 'b' | 'ct' | 'lbw' | 'run out' | 'st' | (string & {});
  fielder_id: Figure;
  fielder_name: string;
  bowler_name: string;
  runs: Figure;
  balls: Figure;
  fours: Figure;
  sixes: Figure;
}

export interface BowlingRow {
  bowler_id: Figure;
  bowler_name: string;
  /** "4.3" is 4 overs and 3 balls. */
  overs: Figure;
  maidens: Figure;
  runs: Figure;
  wickets: Figure;
  wides: Figure;
  no_balls: Figure;
}

export interface FallOfWicket {
  runs: Figure;
  wickets: Figure;
  batsman_out_name: string;
  batsman_in_name: string;
  batsman_in_runs: Figure;
}

/** The club's copy of a scorecard, which is stored with the files of its website. */
export interface ScorecardFile {
  lastSavedTimestamp: number;
  matchDetails: CricketScorecard;
}

export interface PlayCricketClub {
  siteId: Figure;
  title: string;
  [more: string]: unknown;
}
