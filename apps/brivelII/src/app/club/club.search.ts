/*
 * Supplies the search with two entries of this area: the club's page and the club's fixtures. Each
 * entry pairs words that people may type, in English and Spanish, with what it opens: the first
 * gives a path in the app, the second the name of a function.
 */
import type { SearchEntry } from '@app/area-search';

/**
 * Commas separate the phrases, not line ends: "did they win yesterday" runs over two lines. The
 * last phrase of each list has no comma after it, so add one before appending another. `satisfies`
 * checks the entries against the type but keeps their own, more exact type.
 */
export default [
  {
    name: 'club',
    title: 'tabs.club',
    icon: 'shield-outline',
    opens: { appPath: '/app/club' },
    words: `
      club news, results, fixtures, teams, latest scores, news, latest news, what happened at the club,
      noticias del club, resultados, equipos, noticias, qué pasa en el club
    `,
  },
  {
    name: 'clubFixtures',
    icon: 'football-outline',
    opens: { funcName: 'homeClubFixtures' },
    words: `
      did u14 win,
      latest scores, perdieron, who beat who, cuánto han quedado,
      resultado de la semana pasada,
      who won the game,
      cómo quedó el partido, cómo han quedado,
      how did they do,
      qué tal el partido, cómo les fue,
      did my grandson win,
      see the game results, results of the last games, how did my grandson’s team play, last score, did
      they win yesterday,
      ver los resultados, resultados de los últimos partidos, cómo quedó el equipo de mi nieto, han
      ganado,
      who won, did we win, final score,
      matches this weekend, fixtures of all teams, all matches of the section, results of other teams,
      clash of pitches, pitch used twice, double booked, what’s on at the club,
      games on Saturday and Sunday, all fixtures, results of all teams this weekend, what’s on this month,
      free pitch, pitch schedule, who plays where, home games,
      quién ganó, hemos ganado, cómo quedaron,
      partidos del fin de semana, partidos de todos los equipos, resultados de otros equipos,
      campo ocupado dos veces, todos los partidos, resultados del fin de semana, qué hay este mes,
      campo libre, partidos en casa,
      all games on Sunday, two teams on the same pitch, who plays at home, which pitch is free,
      programme for the weekend, quién juega en casa, qué campo está libre, dos equipos en el mismo campo,
      partidos del domingo,
      all matches, weekend games, pitch clash, schedule for the wall, partidos del finde,
      pitch plan, hall plan, who uses the pitch, plan de campos,
      club events
    `,
  },
] satisfies SearchEntry[];
