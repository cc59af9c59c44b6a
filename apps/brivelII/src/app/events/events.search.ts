/*
 * Lists what people can find about events when they search the app, as plain data without any
 * logic of its own beyond a few conditions. Each entry joins a destination with the phrases, in
 * English and Spanish, that should lead to it. The destination is a page, a named function or a
 * club tool. Entries with a `title` stand for a place in the app, while the others are marked with
 * `isHelp`. Some entries depend on the reader's rights, and several topics exist twice, once for
 * managers and once for everybody else.
 */
import type { SearchEntry } from '@app/area-search';

/**
 * The commas separate the phrases in `words`; line breaks don't, as many phrases run on into the
 * next line. A missing comma at the end of a line would therefore join two phrases. The same
 * phrase may be in several entries, such as "cleaning rota" in `findHelpers` and in `duties`,
 * which differ in the rights they need. `askInstead` is set only on entries that also have
 * `needs`. `satisfies` checks every entry against `SearchEntry` but keeps the exact type of the
 * array, so a misspelt field is an error here.
 */
export default [
  {
    name: 'calendar',
    title: 'tabs.calendar',
    icon: 'calendar-outline',
    opens: { appPath: '/app/events' },
    words: `
      does training start at 5 or 6,
      a qué hora empieza el entrenamiento,
      cuándo acaba la liga,
      when is the general assembly, any games this month,
      cuándo es la siguiente quedada, qué hay este finde,
      what’s happening this week, do they practice on Thursdays, game times for both kids, is there a
      game Saturday, when is the parents evening,
      hay partido el domingo, ver los próximos partidos,
      meeting, party, tournament, friendly, camp, trip, dinner, training,
      reunión, fiesta, torneo, amistoso, campus, excursión, cena, entrenamiento,
      where are the kids playing today, game day, game time, kick-off today, tip-off, what time is the
      game, weekend plans, summer break, training break, winter break, is there anything on today,
      schedule for the month, doubleheader, home games, practice days, tomorrow’s practice, today’s
      match,
      dónde juegan hoy, hora del partido, qué toca hoy, plan del mes, descanso de invierno, vacaciones
      de verano sin entrenos, entreno de mañana, partido de hoy,
      practice next week, how do I open the calendar, is there a game this weekend, when is the next
      tournament, are there games in summer,
      hay partido este fin de semana, hay entrenamiento la semana que viene, cómo abro el calendario,
      when is the team photo, when is the tournament, when is the next game, when is the next meeting,
      when do we play next, what’s on this weekend, first game of the season, dates of all games, game
      schedule, practice schedule, days and times, when does practice start again,
      cuándo son las fotos del equipo, cuándo es el torneo, cuándo es el próximo partido, cuándo
      empiezan los entrenamientos, qué días entrena, a qué hora entrena, cuándo juegan, calendario de
      partidos,
      when does the season end, when does the season start, last match of the season, date of the annual
      meeting, when is the party, when does my grandson play, cuándo acaba la temporada, cuándo empieza la
      temporada, cuándo es la asamblea, cuándo es la fiesta, cuándo juega mi nieto,
      events, fixtures, training times, matches, when is training, next match,
      which child has to be where, when does my child play, schedule, timetable, diary,
      what’s on this week, older events, plan, upcoming events, my games, my matches, my next games,
      what’s next, when do we play, kick-off, what time, Saturday’s plan, week plan, family calendar,
      children’s matches, training days, first training, dates, appointments,
      eventos, partidos, entrenamientos, cuándo es el entrenamiento, próximo partido,
      a qué hora juega mi hijo, horario, agenda, plan, próximos eventos, mis partidos, cuándo jugamos,
      a qué hora, días de entrenamiento, primer entrenamiento, fechas, qué hay este fin de semana,
      partidos de mis hijos,
      match schedule, when does it start, what time does it start, where do I have to be, calendario de partidos, a qué hora empieza,
      what did I sign up for, what time is my shift, my shifts, mis turnos, a qué me he apuntado
    `,
  },
  {
    name: 'eventInfo',
    icon: 'clipboard-outline',
    opens: { appPath: '/app/events' },
    isHelp: true,
    words: `
      training ends later, el entrenamiento acaba más tarde,
      when do they get back,
      which kit today,
      qué equipación toca hoy,
      do they get a snack, how cold will it be, shin guards needed, what’s the dress code for the game,
      hace falta traer algo,
      con que ropa van, a qué hora hay que llegar,
      is the field wet, is the pitch playable, waterlogged pitch, no training, called off, rained off,
      no hay entreno, no hay entrenamiento, campo inundado,
      hear if the match is called off, will I be told if it’s cancelled, me avisan si se cancela,
      arrive how early, game called off, is practice cancelled today, is training cancelled,
      a qué hora salen, se ha suspendido el partido, what time should he be there,
      do they need money, bring money,
      llevar dinero,
      how many hours is the tournament, is it cancelled bc of snow, is training still on with this heat,
      do we need white shirts, bring a ball,
      han cambiado la hora del partido, hay que ir de blanco, llevan ellos el balón, al final hay
      partido,
      did they move the game, home or away game, is it inside or outside, does
      training happen on a bank holiday, what time are they done, coach wants us there how early, who are we playing,
      a qué hora hay que estar allí, hoy hay entreno o no,
      what do we need for the tournament, schedule changed, did the schedule change,
      qué necesitamos para el torneo, ha cambiado el horario,
      shorts, socks, water bottle, mouthguard, gloves, helmet, changing rooms, warm-up, who do we play
      against, opponent, is it a long game, halves, does it rain, cancelled because of rain, weather,
      too hot, indoor or outdoor, grass or turf, which boots, food at the tournament, lunch box, what
      time is it over, back at what time, training ends,
      pantalón, medias, botella de agua, guantes, casco, contra quién jugamos, rival, hace mal tiempo,
      calor, dentro o fuera, césped, tacos, bocadillo, a qué hora vuelven, a qué hora terminan,
      where do I drop off my child, drop-off time, when do I bring my child, what time do we meet, how
      early do we have to be there, do parents stay,
      a qué hora quedamos, a qué hora lo llevo, con cuánta antelación,
      is there practice on the holiday, is the game still on, is the match on with this rain, weather
      for the game, what should my child wear, do they need lunch, what time do I pick up
      the kids, jersey colour for away games, home or away,
      hay entreno en festivo, se juega con lluvia, sigue en pie el partido, qué tiempo hará, en qué
      campo, tienen que llevar comida, a qué hora recojo a mi hijo, jugamos en casa o fuera,
      what to bring, what do I need to bring, is training on today, is it cancelled, is practice on,
      training during the holidays, what do we wear, which kit, which shirt, what colour do we play in,
      gear, equipment, shin pads, boots, when does it end, when is it over, how long is training,
      pick-up time, did the time change, first day, first training,
      qué llevar, qué hay que traer, hay entrenamiento hoy, hay entreno, se juega hoy, se suspende, está
      cancelado, entrenamiento en vacaciones, qué ropa, qué equipación llevamos, de qué color jugamos,
      espinilleras, botas, cuándo termina, a qué hora acaba, cuánto dura, a qué hora los recojo, primer
      día,
      que traigo
    `,
  },
  {
    name: 'answerEvent',
    icon: 'checkmark-circle-outline',
    opens: { appPath: '/app/events' },
    isHelp: true,
    words: `
      postpone my answer, answered by mistake, change yes to no, respondí mal, me he equivocado de
      respuesta,
      call in sick, I’m healthy again, can come after all, ya estoy bien, al final sí puedo ir,
      doctor’s appointment on Tuesday,
      emily has a cough, we are going to the lake this weekend, I’m still coming, my kid has a playdate,
      hemos tenido un imprevisto, hoy no va que esta cansado, put me on the yes list, no cuenten con
      nosotros,
      I accidentally said no, mark us absent, I’m in for Saturday, sorry can’t make practice, we will be
      late to the game, how to accept, we can come after all,
      no contamos para el sábado, cambiar mi sí por un no, he is coming after all,
      my mother won’t let me go,
      mi madre no me deja ir, mis padres no me dejan ir,
      back pain can’t train, running 20 min behind, we are away that weekend, kid is contagious,
      el jueves no puede, se encuentra mal, llego un poco tarde,
      schedule conflict, tiene catequesis, piano lesson on game day, tell coach we
      are out of town Saturday, tiene médico, my daughter can’t play this weekend, kid has detention,
      me es imposible ir, al final si podemos, he puesto que no por error, tiene examen y no va, my mom
      wont let me play,
      can’t come to the meeting, won’t be there, not coming to training,
      send my apologies, apologies for the annual meeting, excuse me from the general meeting,
      excusar mi asistencia a la asamblea, disculpar mi ausencia,
      no puedo ir a la reunión, no voy a entrenar, no viene a entrenar,
      wedding, funeral, family visit, visitors at home, homework, school trip, birthday, class trip,
      church, recital, braces, vaccination, hospital visit, working late,
      traffic, overslept, only coming for the second half, can only play the first half, leave early,
      pick up early, not sure yet, maybe, I’ll try to come, I changed my mind, count me in, count me
      out, skip training, miss practice, we are in, put him down for Saturday, tell the coach we’re
      coming, attending, sign off,
      boda, entierro, deberes, cumple, excursión del cole, vacuna, comunión, no tengo con quién dejarlo,
      salgo tarde, solo puedo la primera parte, aún no lo sé, quizás, cuenta conmigo, no
      cuentes conmigo, nos saltamos el entreno, vamos a ir, avisar de que no va,
      take me off the lineup, I can’t play after all, child threw up, stomach ache, headache, cold, flu,
      covid, tired, grounded,
      al final no puedo jugar, ha vomitado, le duele la barriga, gripe, resfriado, castigado,
      I answered wrong, tapped the wrong button, have to work on Tuesday, work late, can’t come because
      of work,
      me he equivocado al contestar, trabajo el martes, salgo tarde del trabajo,
      child has a dentist appointment, doctor’s appointment, can’t come this week, not coming today,
      kids play at the same time, leave training early, pick my child up early, forgot to answer, change
      my answer, I said yes but can’t come, birthday party instead of training, school event instead of
      training, answer for my child, respond to the coach,
      cita con el dentista, cita médica, esta semana no vamos, no vamos el sábado, no viene hoy, mis
      hijos juegan a la misma hora, salir antes del entrenamiento, cambiar mi respuesta, tiene un
      cumpleaños, se me olvidó contestar,
      I’ll be late, running late, coming late, find a sub for me, swap my shift, llego tarde, llegaré tarde,
      no llego a tiempo,
      double booked, two matches at once, dos partidos a la vez,
      rota, tea hut, tuck shop, tea bar, cantina,
      availability, can’t play, can’t come, not coming on Saturday, I am ill, my child is sick,
      say no to training, sign up for a match, confirm attendance, reply to an invitation,
      answer for both children, rsvp, late for training, drop out, help at the snack stand,
      volunteer for an event, accept invitation, yes or no, say yes, say no, can’t make it,
      can’t attend, not available, absent, cancel my participation, cancel my place, decline, excuse,
      excuse my child, son has a fever, daughter is ill, sick child,
      tell the coach that my child is ill, withdraw from a match, sign off from training,
      sign up for a shift, attend, attendance, confirm that I’ll play,
      two matches on one day,
      disponibilidad, no puedo jugar, no puedo ir, estoy enfermo, mi hijo está malo,
      apuntarse a un partido, confirmar asistencia, responder a una invitación, convocatoria,
      ayudar en el bar, quiosco, puesto de comida, voluntario, decir que no, no puedo asistir, no voy, no viene, mi hija no puede ir,
      mi hijo no puede ir, tiene fiebre, excusar a mi hijo, faltar al entrenamiento,
      confirmar que juego, cancelar mi plaza, turno,
      cant do Sunday, sign me up for Saturday, apúntame el sábado,
      i cant help on Sunday, no puedo ayudar el domingo
    `,
  },
  {
    name: 'amIPicked',
    icon: 'shirt-outline',
    opens: { appPath: '/app/events' },
    // The counterpart of `pickTeam`, which needs `isManager`. Both contain phrases like "lineup",
    // "team sheet" and "who plays on Saturday", but a player wants to know whether they are in the
    // team, and a manager wants to choose it. The two conditions exclude each other, so the same
    // search offers one reader only one of them. `needs` names rights that a reader must have, so
    // a right that they must not have takes a function.
    isAvailable: ({ rights }) => !rights.isManager,
    isHelp: true,
    words: `
      I wasn’t invited to the match, why was I uninvited, no me han convocado,
      did my kid get picked, is tom in the squad,
      voy con el equipo el sábado,
      why wasn’t I picked, did I make the squad,
      did my daughter make the team,
      am I sub, team sheet out yet, who is in the starting five,
      quién sale de inicio,
      soy suplente, is my son starting, is the lineup out,
      el entrenador no me saca, ha salido la convocatoria, estoy en la lista,
      am I playing, am I in the team, am I picked, did I make the team, am I in the squad, am I
      starting, is my son in the team, is my daughter playing, who is playing, who plays on Saturday,
      lineup, team sheet, why am I not in the team, on the bench,
      juego el domingo, estoy convocado, estoy en el equipo, voy convocado, juega mi hijo, mi hija está
      convocada, quién juega, soy titular, alineación, convocatoria, lista de convocados, por qué no
      juego, banquillo
    `,
  },
  {
    name: 'away',
    icon: 'airplane-outline',
    opens: { appPath: '/app/events' },
    isHelp: true,
    words: `
      request holiday, pedir vacaciones,
      has a class every Tuesday, every Tuesday, only comes on Fridays, not until June,
      no puede los martes, todos los martes no viene, no viene los martes, no viene hasta junio, los
      martes tiene inglés, los martes tiene clase,
      going on vacation with the kids,
      me voy de vacaciones con los niños,
      out for six weeks, torn ligament, surgery, operation, pregnant, back in March, moving away for a
      semester, no time until summer,
      seis semanas de baja, me operan, embarazada, vuelvo en marzo, rotura de ligamentos, no puedo hasta
      verano,
      exams, exam week, school trip, exámenes, semana de exámenes,
      holiday, vacation, absent for three weeks, out of town, unavailable for a month, travelling,
      long term injury, injured, not here, away for some weeks, abroad, travel, not there for two weeks,
      break from training, pause, absence, absent for a longer time,
      not on Thursdays, away every week,
      vacaciones, ausente varias semanas, de viaje, fuera un mes, lesionado, lesión larga,
      en el extranjero, unas semanas fuera, ausencia larga, pausa, descanso,
      gone for two weeks, gone for a while
    `,
  },
  {
    name: 'undecided',
    icon: 'help-circle-outline',
    opens: { appPath: '/app/events' },
    isHelp: true,
    words: `
      I don’t know yet, don’t know yet if we can come, not sure if I can play, maybe, undecided, I’ll decide
      tomorrow, I’ll know on Friday, answer later, depends on my shift,
      todavía no lo sé, aún no sé si podemos ir, no estoy seguro de poder jugar, quizás, tal vez, lo decido
      mañana, te lo digo el viernes, contestar más tarde, depende de mi turno
    `,
  },
  {
    name: 'eventReminder',
    icon: 'alarm-outline',
    opens: { appPath: '/app/events' },
    isHelp: true,
    words: `
      remind me of training, remind me of the match, I keep forgetting training, I forgot training, alarm
      before the match, tell me the day before, reminder for my child,
      recuérdame el entrenamiento, que me avise del partido, siempre se me olvida el entrenamiento, alarma
      antes del partido, avísame el día antes, recordatorio para mi hijo
    `,
  },
  {
    name: 'addEvent',
    title: 'adminMenu.addEvents',
    icon: 'calendar-number-outline',
    opens: { funcName: 'addEvent' },
    needs: ['isManager'],
    askInstead: 'coach',
    words: `
      meeting of the coaches,
      summer party, fiesta de verano,
      create an event, new match, new training, plan training every week, recurring training,
      repeat every Tuesday, schedule sessions, season plan, organise a party, meeting, annual meeting,
      friendly, trip, tournament, whole season, add training, schedule a game, enter a match,
      plan a season, plan a party for the section, organise an event, invite to a meeting,
      annual general meeting, weekly training, training until Easter, several dates, calendar entry,
      set up training, camp,
      crear un evento, nuevo partido, nuevo entrenamiento, entrenamiento cada semana,
      repetir todos los martes, planificar entrenamientos, organizar una fiesta, reunión, asamblea,
      amistoso, torneo, añadir entrenamiento, programar un partido, organizar un evento,
      convocar una reunión, convocar la asamblea, entrenamiento semanal, varias fechas,
      board meeting, committee meeting, training plan for the year, poner entrenamientos, reunión de la junta,
      end of season party, friendly against another club, put training on for everyone, practice every week,
      parents’ evening, work party at the club, open day, day trip, awards night, quiz night,
      summer camp for kids, create a tournament, Christmas party, add a game, cena de navidad,
      fiesta de fin de curso, fiesta de fin de temporada, jornada de puertas abiertas,
      amistoso contra otro club, poner un partido, reunión de padres, entrega de premios,
      new event, add event, add match, new game, party, agm, repeat training, extra training,
      one more training, add a training just once, training for everybody, evento nuevo, añadir partido,
      añadir entreno, entreno extra, fiesta, campus, excursión,
      winter party, clean up day, two trainings a week, dos entrenos por semana,
      new training group times,
      three trainings next week, tres entrenos la semana que viene
    `,
  },
  {
    name: 'tournament',
    icon: 'trophy-outline',
    opens: { funcName: 'addEvent' },
    needs: ['isManager'],
    isHelp: true,
    words: `
      tournament, tournaments, create a tournament, enter a tournament, indoor tournament, plan a tournament,
      tournament results, results of a tournament, several matches on one day, four matches on one day,
      torneo, torneos, crear un torneo, torneo de fútbol sala, organizar un torneo, resultados del torneo,
      varios partidos el mismo día, cuatro partidos en un día
    `,
  },
  {
    name: 'findHelpers',
    icon: 'people-outline',
    opens: { funcName: 'addEvent' },
    needs: ['isManager'],
    isHelp: true,
    askInstead: 'administrator',
    words: `
      cleaning rota, turno de limpieza,
      replacement for a shift, volunteer can’t come, sustituto para un turno, falla un voluntario,
      a quién le toca lavar, quién lleva las naranjas,
      who washes the jerseys,
      quién trae la comida,
      people put themselves down for a job, put my name down for a job, apuntarse a una tarea,
      find helpers for the festival, helpers needed, who helps at the barbecue, helper list, shift plan,
      plan shifts for the bar, rota for the summer party, I need volunteers, assign tasks,
      who brings the oranges, who brings the snacks, who washes the shirts, wash the kit, laundry rota,
      buscar ayudantes para la fiesta, hacen falta voluntarios, quién ayuda en la barbacoa,
      lista de ayudantes, plan de turnos, turnos de la barra, repartir tareas,
      quién trae las naranjas, quién trae la merienda, quién lava las camisetas, lavar la ropa,
      need more helpers, who else is helping, to-do list, task list, tasks for volunteers, faltan voluntarios, lista de tareas,
      people for the tea stand, somebody to run the bar, who can do the barbecue, referees needed,
      need a linesman, who opens up on Saturday, clean the clubhouse, sign-up sheet for helpers, cake sale,
      gente para la barra, necesito gente, quién abre el sábado, quién puede arbitrar, limpiar el local,
      hacen falta manos,
      helpers, need helpers, volunteers, rota, bar shifts, duty list, no referee, need a referee, jobs,
      voluntarios, ayudantes, turnos, tareas, sin árbitro, no tenemos árbitro, falta árbitro,
      who signed up to help, helpers for Sunday,
      who bakes cake, repartir trabajo,
      organise shifts,
      need help at match, necesito ayuda en el partido
    `,
  },
  {
    name: 'cancelEvent',
    icon: 'close-circle-outline',
    opens: { appPath: '/app/events' },
    needs: ['isManager'],
    isHelp: true,
    askInstead: 'coach',
    words: `
      cancel the meeting, anular la reunión, cancel Sunday’s game, cancelar el partido del domingo,
      call off, no training tonight, pitch is frozen, waterlogged pitch, fog, rain off, postpone,
      delete an event, abandon, cancel tonight’s training, cancelled, training doesn’t take place,
      training won’t happen, no training, training is off, no practice today, bad weather, storm, snow,
      cancel an event, tell everybody that training is cancelled, cancel several events, ground is closed,
      hall is closed,
      suspender, anular, no hay entrenamiento, campo inundado, niebla, lluvia, aplazar,
      borrar un evento, no hay entreno, se suspende, mal tiempo, nieve, tormenta,
      avisar de que no hay entrenamiento, campo cerrado, pabellón cerrado, cancelar varios eventos,
      pitch is under water, lightning, heatwave, too hot for training, no floodlights,
      referee didn’t turn up, other team can’t come, opponents dropped out, not enough players so we cancel,
      bank holiday, no training in the holidays, no training in half-term, half-term break, no training for two weeks,
      cancel training for two weeks, sin entreno dos semanas, cancelar dos semanas, mucho calor, tormenta eléctrica, el otro equipo no viene,
      festivo, no hay entreno en navidad,
      cancel, cancel training, cancel match, rained off, called off, closed, delete event, delete training,
      event twice in the calendar, cancelar, cancelar entreno, anular partido, cerrado, borrar entreno,
      borrar evento,
      no training over Easter, no training at Christmas, no training on the bank holiday,
      tell parents the match is off, sin entreno en semana santa,
      field locked, strike, huelga,
      cancel an event that was only a test, rain so no match,
      training off heat,
      pitch unplayable, el campo no esta bien
    `,
  },
  {
    name: 'changeEvent',
    icon: 'time-outline',
    opens: { appPath: '/app/events' },
    needs: ['isManager'],
    isHelp: true,
    askInstead: 'coach',
    words: `
      move practice to another field, training in the gym instead, start half an hour later,
      pasar el entreno a otro campo, empezar media hora más tarde,
      training starts later, moved to 6,
      move a match to Sunday, reschedule, new kick-off time, different pitch, change venue,
      change the date, edit a match, correct an event, game is on Sunday now, game moved,
      new time for training, wrong time, wrong date, wrong venue, change the place,
      update event details, edit event, other ground, shift the match,
      mover un partido, cambiar la fecha, otro campo, cambiar la hora del entrenamiento, nueva hora,
      modificar un evento, el partido pasa al domingo, hora equivocada, lugar equivocado,
      cambiar de día, cambiar de sitio,
      kick off is an hour later, match starts earlier, training is in the sports hall,
      move training to the hall, different day this week, wrong opponent, home instead of away,
      meet earlier, we play somewhere else, el partido es más tarde, el partido es a otra hora,
      empezamos antes, jugamos en otro campo, rival equivocado, pasar el entreno al jueves,
      change time, change date, change place, new time, move match, move training, postpone,
      complaint about the time, cambiar hora, cambiar fecha, cambiar sitio, hora mal, mover partido, aplazar,
      different pitch on Friday, other hall this week, change the pitch for one match,
      swap training times, change all trainings at once, change every training, new training time from next week,
      cambiar todos los entrenamientos, intercambiar los horarios de entrenamiento,
      new date for the party, ahora jugamos en casa, entreno dentro,
      wrong address for the match,
      change the venue of training,
      match is Sunday not Saturday, el partido es el sabado no el domingo,
      cambiar ubicacion, reprogramar partido,
      training is now at another time, training now at six
    `,
  },
  {
    name: 'changeWeekday',
    icon: 'calendar-outline',
    opens: { appPath: '/app/events' },
    needs: ['isManager'],
    isHelp: true,
    askInstead: 'coach',
    words: `
      move training to another evening, move training to another weekday, new training day, change the training day,
      training on Tuesdays instead of Thursdays, two teams swap their training days, swap evenings,
      training is always on Wednesdays from now on, other day of the week for all trainings,
      pasar los entrenamientos a otro día de la semana, cambiar el día de entrenamiento,
      nuevo día de entrenamiento, entrenar los martes en vez de los jueves,
      dos equipos intercambian sus días de entrenamiento, cambiar de día todos los entrenamientos
    `,
  },
  {
    name: 'copyEvent',
    icon: 'copy-outline',
    opens: { appPath: '/app/events' },
    needs: ['isManager'],
    isHelp: true,
    words: `
      copy an event, duplicate an event, copy last year’s events, same event again,
      copiar un evento, duplicar un evento, copiar los eventos del año pasado
    `,
  },
  {
    name: 'undoChange',
    icon: 'arrow-undo-outline',
    opens: { appPath: '/app/events' },
    needs: ['isManager'],
    isHelp: true,
    words: `
      restore a member, recuperar a un socio,
      undo, undo a change, made a mistake, restore, get it back, deleted by mistake, who changed this,
      history of changes, change log, restore a cancelled match, bring back training, cancelled by mistake,
      deshacer, me he equivocado, recuperar, borrado sin querer, quién lo ha cambiado,
      historial de cambios, recuperar un partido cancelado, cancelado por error,
      me equivoqué,
      oops, put it back, wrong button, who deleted it, se me ha borrado, lo he borrado sin querer,
      quién lo ha borrado,
      go back, recover, volver atrás,
      pressed wrong,
      deleted by accident, borrado por accidente
    `,
  },
  {
    name: 'whoComes',
    icon: 'people-outline',
    opens: { appPath: '/app/events' },
    needs: ['isManager'],
    isHelp: true,
    askInstead: 'coach',
    words: `
      remind those who haven’t answered, ping people, how many can play on Sunday,
      recordar a los que no contestan, cuántos pueden jugar,
      who is coming tonight, who is missing today, quién falta hoy,
      who hasn’t answered, who is available, who can play, who comes tonight, responses, no reply,
      chase availability, remind players, answer for somebody else, list of participants,
      attendance tonight, list for tonight, availability list, how many players do I have,
      how many are coming, number of players, confirmations, missing answers, participants,
      see responses, players who can play, ask for availability,
      quién no ha contestado, quién puede jugar, quién está disponible, quién viene hoy, respuestas,
      recordar a los jugadores, lista de hoy, cuántos vienen, cuántos jugadores tengo, confirmaciones,
      quién puede, participantes,
      who is coming on Saturday, who comes to the match, quién viene el sábado,
      who has not replied, who said yes, how many for Sunday, who is in, who can’t make it,
      list of names for the bus, enough players for Saturday, quién ha dicho que sí,
      cuántos somos el domingo, somos suficientes,
      who is coming, who’s in, replies, answers, availability, missing replies, quién viene, disponibilidad,
      confirmados,
      who comes to training,
      count for Saturday,
      who accepted,
      see replies
    `,
  },
  {
    name: 'whoElseComes',
    icon: 'people-outline',
    opens: { appPath: '/app/events' },
    // The counterpart of `whoComes`, which needs `isManager`. "who is coming", "who said yes" and
    // "quién viene" are in both lists and both open the same page, so without this condition a
    // manager would meet both entries for one question. A phrase about seeing the answers that
    // matters to everybody belongs in both lists, whereas reminding people or answering for them
    // is only in the one for managers.
    isAvailable: ({ rights }) => !rights.isManager,
    isHelp: true,
    words: `
      is the team complete,
      do we have enough players, van todos, who’s in for tonight, will there
      be other kids, cuántos vamos,
      quién falta por contestar, hay gente suficiente,
      who said yes, is anyone else going, how many are we on Sunday, is my friend going
      to practice,
      cuántos somos el sábado,
      who else is coming, who is coming, who comes to training, who is going, see answers, is my friend
      coming, how many are coming,
      quién viene, quién más viene, quién va, ver respuestas, viene mi amigo, cuántos vienen
    `,
  },
  {
    name: 'pickTeam',
    icon: 'shirt-outline',
    opens: { appPath: '/app/events' },
    needs: ['isManager'],
    isHelp: true,
    askInstead: 'coach',
    words: `
      short a player, one player short, not enough players, need a substitute, me falta un jugador,
      lineup, line-up, starting eleven, squad, team sheet, print team sheet, imprimir la convocatoria, select players, choose 14 players,
      tell players who isn’t playing, substitute, player dropped out, find another player, replacement,
      borrow a player from another team, positions, team selection, announce the team, publish the team,
      who plays on Saturday, notify selected players, select team, choose players, nominate,
      call up players, tell the others they are not in the team, reserve, bench,
      substitute for Saturday, squad for the match, player cancelled, player can’t play find another,
      last minute replacement,
      alineación, once inicial, convocar jugadores, convocatoria, seleccionar jugadores,
      hacer la alineación, suplente, falta un jugador, buscar sustituto, jugador de otro equipo,
      seleccionar equipo, anunciar el equipo, publicar la convocatoria, quién juega el sábado,
      avisar a los convocados, banquillo, un jugador se cae, reemplazo,
      players short, goalie is ill, no goalkeeper, who starts on Saturday, send the squad list,
      tell them who plays, name the eleven, leave somebody out, formation,
      mandar la convocatoria, me faltan jugadores, no tengo portero, quién sale de titular,
      dejar fuera a uno, formación,
      pick team, selection, suplentes, elegir equipo, pocos jugadores,
      more players needed, need two more for Sunday, faltan dos para el domingo,
      make team for Sunday, hacer equipo para el domingo,
      same team as last week, same players as last time, copy the team sheet, who played last time,
      el mismo equipo que la semana pasada, repetir la convocatoria, quién jugó la última vez,
      who is in the team
    `,
  },
  {
    name: 'chooseCaptain',
    icon: 'ribbon-outline',
    opens: { appPath: '/app/events' },
    needs: ['isManager'],
    isHelp: true,
    words: `
      captain, new captain, make somebody captain, captain for the match, change the captain, vice-captain,
      captain’s armband,
      capitán, capitana, nueva capitana, nombrar capitán, cambiar de capitán, brazalete
    `,
  },
  {
    name: 'shareTrainingPlan',
    icon: 'document-text-outline',
    opens: { funcName: 'startChat' },
    needs: ['isManager'],
    isHelp: true,
    words: `
      training plan, exercises for training, drills for the next session, notes only coaches can see,
      share exercises with the other coach, plan the session with my assistant,
      plan de entrenamiento, ejercicios para el entrenamiento, notas solo para entrenadores,
      compartir ejercicios con el otro entrenador
    `,
  },
  {
    name: 'trainingGroups',
    icon: 'git-branch-outline',
    opens: { appPath: '/app/events' },
    needs: ['isManager'],
    isHelp: true,
    words: `
      split a team into groups, divide the team into groups, two groups for training, training groups, small
      groups, stations, split the players, half of the team trains earlier,
      dividir el equipo en grupos, dos grupos para el entrenamiento, grupos de entrenamiento, repartir a los
      jugadores
    `,
  },
  {
    name: 'addGuest',
    icon: 'person-add-outline',
    opens: { appPath: '/app/events' },
    needs: ['isManager'],
    isHelp: true,
    askInstead: 'coach',
    words: `
      one time visitor,
      can he bring a buddy, quiere probar mi sobrino,
      can my friend come to practice,
      traer a mi primo, probar un día, puede venir un amigo a entrenar,
      trial lesson, first lesson free, visitor from abroad, exchange student, sibling wants to join in,
      friend’s child,
      primera clase gratis, estudiante de intercambio, el hermano quiere venir,
      bring a friend to training, my friend wants to try, can my cousin come to practice, try before
      joining, free trial,
      llevar a un amigo al entrenamiento, mi amigo quiere probar, probar antes de apuntarse,
      trial player, new child tries out, taster session, invite a player from another team,
      guest player, invite more people, extra player, try-out, test player, new kid for one training,
      visitor at training, let a child take part without joining, somebody wants to try,
      jugador a prueba, niño nuevo viene a probar, invitar a un jugador, invitado,
      probar un entrenamiento, niño de prueba, jugador de prueba, quiere probar,
      kid wants to have a go, friend comes along to training, bring a mate to training,
      player on loan for one match, somebody isn’t on the list, un amigo quiere entrenar,
      viene uno de otro equipo, no está en la lista del evento,
      trial, try out, taster, prueba, jugador invitado,
      school friend wants to train, someone from b team helps,
      add a player to a match,
      invite another team
    `,
  },
  {
    name: 'enterResult',
    icon: 'football-outline',
    opens: { appPath: '/app/events' },
    needs: ['isManager'],
    isHelp: true,
    askInstead: 'coach',
    words: `
      add result, result, resultado, score, final score, goals, who scored, goalscorers,
      man of the match, player of the match, yellow card, red card, match statistics, we won,
      live score, match result, report the result, we lost, we won 3-1, points, final result,
      who got the goals, best player, mvp, record goals, enter goals, cards,
      marcador, goles, quién marcó, goleadores, mejor jugador, tarjeta amarilla, tarjeta roja,
      estadísticas del partido, hemos ganado, apuntar goles, resultado final, resultado del partido,
      hemos perdido, registrar goles,
      we drew, final whistle, who got booked, own goal, put the score in, score is wrong,
      hemos empatado, poner el marcador, gol en propia puerta, el resultado está mal,
      add score, scorers, tarjetas
    `,
  },
  {
    name: 'markAttendance',
    icon: 'checkbox-outline',
    opens: { appPath: '/app/events' },
    needs: ['isManager'],
    isHelp: true,
    askInstead: 'coach',
    words: `
      child not picked up after training,
      tick off, attendance, register, roll call, who was at training, tick off names, present, absent,
      sign out children, child was collected, who went home, attendance list, presence list,
      who was there, who is here, check who came, note who came, absent players, training list,
      register offline, no network at the pitch,
      asistencia, lista de asistencia, quién vino a entrenar, presente, ausente, recogida de niños,
      quién se ha ido, lista de presencia, quién estuvo, quién ha venido, apuntar asistencia,
      marcar asistencia, sin cobertura,
      who came on Tuesday, who turned up, who was missing, note who is here, tick names, count the kids,
      everybody home safe, quién ha venido hoy, quién ha faltado hoy, contar a los niños,
      pasar lista,
      check in kids,
      mark who was there
    `,
  },
  {
    name: 'collectChild',
    icon: 'hand-left-outline',
    opens: { funcName: 'startChat' },
    isHelp: true,
    words: `
      volver solo a casa,
      let my child go home with a friend, can I go to the match alone, que se vaya con un amigo,
      stop a parent from driving my child, who may drive my child, nobody else may collect him, que no lo
      lleve otro padre,
      can my son go home by bus, dad picks up today,
      viene otra persona a por el,
      my sister will get the kids, who is allowed to take my child,
      llego tarde a por el niño, hoy va a buscarlo el abuelo,
      change who picks up my kid, my ex picks up the kids, babysitter picks up, child takes the bus
      alone, who brings my child home,
      mi ex recoge a los niños, la canguro lo recoge, se va solo en autobús, quién recoge a los niños,
      child walks home alone, who picks up my child, I can’t pick him up, late for pick-up, somebody
      else brings my child,
      llego tarde a recogerlo, no puedo recogerlo, quién lo recoge,
      grandmother collects my child, pick up, picked up by somebody else, collection,
      permission to collect, who may collect, somebody else takes my child home,
      neighbour takes my child home, grandpa picks up, aunt, babysitter, other person collects,
      leave with somebody else, pick-up permission, child goes home alone,
      la abuela recoge a mi hijo, recoger al niño, recogida, autorización para recoger,
      lo recoge otra persona, otra persona recoge a mi hijo, el abuelo recoge, se va con otra persona,
      vuelve solo a casa
    `,
  },
  {
    name: 'tripPermission',
    icon: 'document-text-outline',
    opens: { funcName: 'startChat' },
    isHelp: true,
    words: `
      allow my son to travel,
      dejarle ir al viaje,
      permission slip, consent form for a trip, sign for a trip, sign the trip form, night away,
      may go on the tour, overnight stay,
      autorización para el viaje, permiso para la excursión, firmar para un viaje, noche fuera de casa
    `,
  },
  {
    name: 'shareEvent',
    icon: 'share-outline',
    opens: { appPath: '/app/events' },
    isHelp: true,
    words: `
      let my parents know when he plays,
      print for the fridge, send to grandpa, send the address to a friend,
      mandar a la abuela,
      send the schedule to grandma, how can my parents see the games, forward the game,
      mandar el partido a mis padres, pasar el horario a los abuelos,
      send the training times to grandma, tell grandma when training is, grandparents, share times,
      share a match, share an event, send the match to a friend, babysitter needs the times,
      grandmother takes my child to training, somebody without the app,
      enviar la hora a la abuela, la abuela lleva a mi hijo, los abuelos, compartir un partido,
      compartir un evento, enviar el horario, la canguro, alguien sin la aplicación
    `,
  },
  {
    name: 'directions',
    icon: 'navigate-outline',
    opens: { appPath: '/app/events' },
    isHelp: true,
    words: `
      dónde hay que llevarlo, send me the location, cómo voy al polideportivo,
      dónde juega mi hijo,
      which school gym, bus to the field, where is the tournament held, where exactly is the field,
      dónde quedamos, dónde es el torneo, en qué pabellón es,
      location of the tournament, where do they practice, address for Saturday, what gym is it, where
      are we playing, which field are we on, how do I get to the game,
      cómo llego al campo, dónde entrenan, en qué campo jugamos, take me to the field,
      which gate, bus stop, postcode, how far is it, how long does it take to drive, toll, gps,
      coordinates, street,
      parada de autobús, cuánto se tarda, gps, calle,
      where do we have to go, is there parking, which entrance, where is the gym, address of the gym,
      dónde tenemos que ir, hay aparcamiento, dónde está el pabellón, por dónde se entra,
      dónde juegan, dónde aparco, where do I park,
      address of the ground, away ground, map, where is the pitch, route, postcode of the ground,
      when do we meet, meeting point, where do we play, parking, location of the game, google maps,
      navigate, how to get there, where do we meet, venue address, travel to the match,
      where is the game,
      dirección del campo, mapa, dónde está el campo, ruta, a qué hora quedamos, punto de encuentro,
      dónde jugamos, aparcar, ubicación, google maps, dónde se juega, dónde es el partido, cómo ir,
      where is the barbecue, where is the party, how do I get to the ground, cómo llego al campo,
      dónde es la fiesta,
      which street, donde es, qué calle,
      where is it, en qué calle, address
    `,
  },
  {
    name: 'followMatch',
    icon: 'football-outline',
    opens: { appPath: '/app/events' },
    isHelp: true,
    words: `
      what’s the score right now,
      is the match filmed,
      lo graban,
      is it on youtube, is there a livestream,
      se puede ver el partido por internet, emiten el partido,
      live stream, watch the match, watch online, live score, stream, tv, video of the game, follow the
      match from home, how is it going,
      ver el partido en directo, en directo, ver online, retransmisión, vídeo del partido, cómo
      van, marcador en directo
    `,
  },
  {
    name: 'lifts',
    icon: 'car-outline',
    opens: { appPath: '/app/chats' },
    isHelp: true,
    words: `
      who can take us to the game,
      quién puede llevarnos al partido,
      llevar a los amigos de mi hijo,
      alguien puede recogernos, offer a ride,
      anyone driving from downtown,
      no tengo como llevarlo,
      I have two free seats, car broke down, share the driving, can someone take my kid to the game,
      quién puede traer a mi hijo, se me ha roto el coche, puedo llevar a dos niños,
      minivan, bus ticket, train ticket, petrol money for parents, share petrol, child seat, booster
      seat, room for one more, missed the bus,
      silla de coche, gasolina, perdió el autobús, cabe uno más,
      need a ride for my son, can somebody take my daughter, can’t drive on Sunday, how do we get there
      together, meet at the parking lot,
      alguien puede llevar a mi hija, no tengo coche, no puedo llevar a mi hijo, vamos juntos en coche,
      quién lleva a los niños, no ride home, who can take my child,
      car pool, carpool, car sharing, ride, room in the car, transport, who can drive, need a lift,
      who drives, driving, drivers, seats in the car, transport to the match, travel together,
      share a car, bus,
      compartir coche, sitio en el coche, quién lleva coche, transporte, ir en coche, quién conduce,
      conductores, plazas en el coche, ir juntos, autobús
    `,
  },
  {
    name: 'editVenues',
    icon: 'location-outline',
    opens: { appPath: '/app/events' },
    needs: ['isManager'],
    isHelp: true,
    askInstead: 'coach',
    words: `
      delete a venue, remove a venue, borrar un pabellón, quitar un campo,
      new pitch, second ground, new venue, address of our ground, sports hall, location, stadium,
      clubhouse address, add location, add address, gym, sports centre, playing field, add a place,
      place for training,
      campo nuevo, segundo campo, pabellón, sede, instalación, dirección de nuestro campo, ubicación,
      añadir ubicación, gimnasio, polideportivo, añadir dirección,
      another pitch address, wrong map, map shows the wrong place, we have a new home ground,
      postcode is wrong, add the swimming pool, el mapa está mal, tenemos campo nuevo, añadir la piscina,
      venue, address of the pitch, new ground, change venue, dirección del campo, pabellón nuevo,
      wrong street, calle equivocada
    `,
  },
  {
    name: 'importMatches',
    icon: 'cloud-upload-outline',
    opens: { funcName: 'addEvent' },
    needs: ['canManageAllEvents', 'sectionManager'],
    isHelp: true,
    askInstead: 'administrator',
    words: `
      import fixtures, upload matches, all matches of the league, fixture list, excel, csv,
      season fixtures, play-cricket, full-time, league schedule, import games, league matches,
      schedule of the league, get fixtures from the league, add the whole season, load matches,
      bring fixtures into the calendar,
      importar partidos, subir partidos, calendario de la liga, todos los partidos de la liga,
      calendario de liga, traer los partidos, cargar partidos, temporada completa,
      league sent a list of games, put all games in, dates from the federation, copy the fixtures,
      meter los partidos de la liga, la federación ha mandado el calendario,
      upload games, league games,
      all dates at once
    `,
  },
  {
    name: 'matchReport',
    icon: 'newspaper-outline',
    opens: { appPath: '/app/events' },
    needs: ['isManager'],
    isHelp: true,
    askInstead: 'coach',
    words: `
      report about Sunday’s match, article about a match, write about the game, match summary,
      write about match, story of the match, article for the game, post-match report,
      crónica, resumen del partido, escribir sobre el partido, artículo del partido,
      escribir sobre un partido, contar el partido,
      write something about the match, how the game went, few lines about Sunday, contar cómo fue,
      unas líneas sobre el partido
    `,
  },
  {
    name: 'eventDeadline',
    icon: 'alarm-outline',
    opens: { appPath: '/app/events' },
    needs: ['isManager'],
    isHelp: true,
    askInstead: 'coach',
    words: `
      answer too late, deadline has passed, remind helpers the day before, remind everybody who is coming,
      recordar el evento el día antes,
      waiting list, training is full, event is full, lista de espera, está lleno,
      deadline, automatic reminder, answer until, last day to sign up, limit places, reminders,
      number of places, maximum participants, close registration for an event,
      fecha límite, recordatorio automático, plazo para apuntarse, limitar plazas,
      máximo de participantes, cerrar inscripción,
      at most 20 children, maximum number of children, como mucho 20 niños,
      last day to answer, answer by Friday, party is full, how many can come,
      first come first served, último día para contestar, aforo, cuántos pueden venir,
      max players, full, last day, límite, plazas, plazo, máximo,
      solo 12 plazas
    `,
  },
  {
    name: 'selectionManager',
    title: 'clubTools.tools.selectionManager',
    text: 'clubTools.about.selectionManager',
    icon: 'shirt-outline',
    tool: 'selectionManager',
    words: `
      set positions, change a player’s position, who plays where, poner las posiciones,
      squads side by side, all teams of the day, move players between teams, lineup, players,
      todos los equipos del día, mover jugadores entre equipos, alineación, jugadores
    `,
  },
  {
    name: 'fixtures',
    title: 'clubTools.tools.fixtures',
    text: 'clubTools.about.fixtures',
    icon: 'cloud-upload-outline',
    tool: 'fixtures',
    words: `
      upload matches, excel, league fixtures,
      subir partidos, liga
    `,
  },
  {
    name: 'captain',
    icon: 'ribbon-outline',
    opens: { funcName: 'startChat' },
    // The counterpart of `chooseCaptain`, which needs `isManager`. "new captain", "captain’s
    // armband" and "brazalete" are in both lists but lead to different places: managers get to the
    // events, and everybody else starts a chat, as they have to ask somebody. If this condition
    // changes, the `needs` of `chooseCaptain` has to change with it, or some readers would get
    // both entries or neither.
    isAvailable: ({ rights }) => !rights.isManager,
    isHelp: true,
    words: `
      who is the captain, become captain, stop being captain, new captain, captain’s armband, change my
      position, play in another position, play as goalkeeper, set positions, who plays in goal, left back,
      quién es el capitán, ser capitán, dejar de ser capitán, nuevo capitán, brazalete, cambiar de posición,
      jugar de portero, jugar en otra posición, quién es el portero
    `,
  },
  {
    name: 'suspendedPlayer',
    icon: 'flag-outline',
    opens: { appPath: '/app/events' },
    needs: ['isManager'],
    isHelp: true,
    words: `
      suspended player, banned player, player is banned, banned for two matches, suspended for a match, red card ban,
      player can’t play because of a red card, don’t select a player, mark a player as unavailable,
      answer for a player, player misses the next matches,
      jugador sancionado, sancionado dos partidos, jugador suspendido, baja por tarjeta roja,
      no convocar a un jugador, marcar a un jugador como no disponible, responder por un jugador
    `,
  },
  {
    name: 'suspension',
    icon: 'flag-outline',
    opens: { funcName: 'startChat' },
    isHelp: true,
    words: `
      walkover, opponent didn’t turn up, referee didn’t come, incomparecencia, el rival no se presentó, no
      ha venido el árbitro,
      how long am I banned, how many matches am I suspended, suspended for a red card, yellow card, red
      card, appeal a red card, appeal a suspension, who is the referee, the referee was wrong, complain
      about the referee, no referee,
      tarjeta roja, tarjeta amarilla, cuántos partidos de sanción, estoy sancionado, recurrir una tarjeta,
      recurrir una sanción, quién arbitra, quién es el árbitro, quejarme del árbitro
    `,
  },
  {
    name: 'eventFull',
    icon: 'hourglass-outline',
    opens: { funcName: 'startChat' },
    isHelp: true,
    words: `
      waiting list, put me on the waiting list, my place on the waiting list, event is full, team is full,
      no places left, camp is full, is a place free,
      lista de espera, apuntarme a la lista de espera, evento completo, no quedan plazas, el equipo está
      lleno, hay plaza
    `,
  },
  {
    name: 'duties',
    icon: 'swap-horizontal-outline',
    opens: { appPath: '/app/events' },
    isHelp: true,
    words: `
      cancel my shift, cleaning rota, turno de limpieza,
      swap my duty, swap my shift, can’t do my shift, who has duty, whose turn is it, bar duty, canteen
      duty, exempt from duties, excused from duty, do I have to do a shift, who washes the kit, whose turn
      to wash the shirts, somebody else does my duty, list of duties,
      cambiar mi turno, turno de barra, no puedo hacer mi turno, a quién le toca, me toca la barra, librarme
      del turno, exento de turnos, quién lava las camisetas, quién hace mi turno
    `,
  },
] satisfies SearchEntry[];
