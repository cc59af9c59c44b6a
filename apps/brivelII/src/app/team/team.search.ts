/*
 * Supplies the search entries of the team area as plain data: each one joins a set of search
 * phrases to an icon and a place to open. All of them name the teams list as their `appPath`, and
 * those about a single team also carry a `teamPath`. The phrases mix English and Spanish, so one
 * entry serves both languages. The import is only a type and vanishes at build time, so this
 * module loads nothing else.
 */
import type { SearchEntry } from '@app/area-search';

/**
 * `satisfies` checks each entry against the type but keeps the narrower inferred type of the
 * array. In `words`, commas separate the phrases and line breaks do not: "who plays with my son"
 * runs over two lines in the first entry. Keep the comma at the end of a line when adding phrases,
 * or the last one merges with the next. The template literals also keep their line breaks and
 * indentation as part of the string. Each `teamPath` ends with a slash, and only the attendance
 * report has a `needs` condition, `isTeamManager`. Its path differs from the `/app/club/team/`
 * that the other three share.
 */
export default [
  {
    name: 'teams',
    title: 'Teams',
    icon: 'shirt-outline',
    opens: { appPath: '/app/club/teams' },
    words: `
      parents in my child’s team, other kids in the team,
      otros niños del equipo,
      my shirt number, which number am I, who has number 10, over 40s, veterans, masters, under 10s,
      beginners, toddlers, ladies, mixed team, girls’ team, second team, list of players, who plays with
      my son, new coach, captain,
      mi dorsal, qué número llevo, quién lleva el 10, veteranos, alevín, benjamín, cadete, infantil,
      juvenil, principiantes, equipo mixto, equipo de chicas, con quién juega mi hijo,
      how many members do we have, how many players are in the team,
      cuántos socios somos, cuántos jugadores hay, a qué equipo voy,
      who is my child’s coach, name of the coach, find people to play with, which team is my child in,
      how many teams, women’s team, team for beginners, team for adults, age groups,
      quién es el entrenador de mi hijo, cómo se llama el entrenador, en qué equipo está mi hijo, gente
      para jugar, equipo femenino, equipo para principiantes, categorías por edad,
      squad, my team, list of teams, find a team for me, start playing, which team suits me,
      team members, who is in my team, who is the coach, team captain, teammates, other teams,
      all teams, which teams are there, adult teams, join a team, a team for my age,
      change to another sport, who are the coaches, names of my teammates,
      mi equipo, lista de equipos, encontrar equipo, empezar a jugar, quién es el entrenador,
      compañeros de equipo, otros equipos, qué equipos hay, equipo de adultos, unirme a un equipo,
      equipo para mi edad
    `,
  },
  {
    name: 'attendanceReport',
    title: 'teamPage.attendanceReport',
    icon: 'clipboard-outline',
    opens: { appPath: '/app/club/teams' },
    teamPath: '/app/club/attendance/',
    needs: ['isTeamManager'],
    isHelp: true,
    words: `
      who keeps missing training, missed sessions, who never comes, who skips training, quién falta más,
      who has trained least, who often misses training, attendance statistics,
      attendance over the season, absences, how often did they come, training record, participation,
      training participation, attendance report, who comes regularly, who was absent most,
      how many trainings, percentage, lazy players, least training,
      quién entrena menos, faltas de asistencia, estadística de asistencia, quién ha faltado, ausencias,
      participación, porcentaje de asistencia, quién viene menos, cuántos entrenamientos
    `,
  },
  {
    name: 'teamStats',
    icon: 'stats-chart-outline',
    opens: { appPath: '/app/club/teams' },
    teamPath: '/app/club/team/',
    isHelp: true,
    words: `
      top scorers, who scored, best attack, unbeaten, record against,
      máximos goleadores, quién marcó, invictos,
      who has scored the most goals, best scorer,
      quién ha marcado más goles, quién lleva más goles,
      season numbers, matches won, top scorer, goals of the season, team record, end of season,
      who scored most, cards, season summary, season review, numbers of the season,
      how many games did we win, results of the season, team’s goals, wins and losses,
      números de la temporada, partidos ganados, máximo goleador, goles de la temporada,
      balance del equipo, resumen de la temporada, cuántos partidos hemos ganado, victorias y derrotas
    `,
  },
  {
    name: 'phoneCalendar',
    icon: 'calendar-number-outline',
    opens: { appPath: '/app/club/teams' },
    teamPath: '/app/club/team/',
    isHelp: true,
    words: `
      google cal, ics, reminder on my phone, sync,
      sincronizar,
      print the schedule, print the calendar, imprimir el calendario, imprimir el horario,
      sync calendar, phone calendar, google calendar, iphone calendar, outlook, ical,
      subscribe to fixtures, export matches, add matches to my calendar, export calendar,
      add to calendar, apple calendar, webcal, calendar app, calendar link, get the games into my phone,
      import to my calendar,
      sincronizar calendario, calendario del móvil, calendario de google, suscribirse al calendario,
      exportar partidos, añadir a mi calendario, calendario de apple, exportar calendario,
      partidos en el móvil
    `,
  },
  {
    name: 'leagueTable',
    icon: 'podium-outline',
    opens: { appPath: '/app/club/teams' },
    teamPath: '/app/club/team/',
    isHelp: true,
    words: `
      points, relegation, promotion, playoffs, group stage, first place, last place, champions,
      puntos, descenso, ascenso, eliminatorias, primer puesto, campeones,
      are we first, which place are we, when do the playoffs start, league,
      en qué puesto estamos, vamos primeros, liga,
      standings, position in the league, ranking, division, competitions, cup, table,
      where are we in the league, league position, results of the league,
      clasificación, tabla de la liga, posición, competiciones, copa, en qué puesto vamos
    `,
  },
] satisfies SearchEntry[];
