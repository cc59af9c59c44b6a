/*
 * Ties everyday phrases, an icon and sometimes a title to the place in the app that answers them,
 * for searches about members, admins and joining the club. The target in `opens` is either an app
 * path or the name of a function, here `addContact` or `shareClub`. Many different concerns share
 * one path, `/app/contacts/contactAdmins`, so phrases, icon and conditions tell those entries
 * apart, not the destination. The entries that open `/app/contacts` itself list `isManager` in
 * `needs`, while those for the admins page have no `needs`. The list keeps no state, and its only
 * logic is in the `isAvailable` functions.
 */
import type { SearchEntry } from '@app/area-search';

/**
 * In `words`, commas separate the phrases, and a line break may fall inside a phrase: under
 * `whoRunsClub`, "phone number" and "please" are on two lines but belong together. A new phrase
 * therefore needs its own comma, and a comment between the backticks would become part of the
 * text. English and Spanish phrases stand in the same string. A phrase doesn't have to be unique:
 * "volunteer" is in both `whoRunsClub` and `helpOut`. `satisfies` checks the entries against
 * `SearchEntry` when the code is compiled, so a misspelled property fails there, and it still
 * keeps the narrower type of the literal for importers.
 */
export default [
  {
    name: 'contacts',
    title: 'tabs.contacts',
    icon: 'people-outline',
    opens: { appPath: '/app/contacts' },
    needs: ['isManager'],
    words: `
      address book, members, people, list of players, phone number of a parent, find a member,
      parents’ numbers, emergency contact, member list, players list, find somebody, phone list,
      contact details, telephone numbers, emergency number, number of a player,
      miembros, socios, lista de jugadores, teléfono de un padre, contacto de emergencia,
      lista de miembros, buscar a alguien, números de teléfono, datos de contacto,
      who has joined
    `,
  },
  {
    name: 'whoRunsClub',
    title: 'contacts.admins',
    icon: 'ribbon-outline',
    opens: { appPath: '/app/contacts/contactAdmins' },
    words: `
      someone died, someone has passed away,
      somebody has died, funeral, apply for a job, ha fallecido un socio,
      caretaker, conserje,
      coach won’t reply,
      talk to the manager of the club,
      can’t reach the coach,
      who runs this club,
      quién es el responsable,
      how do I reach the board, I’m lost who helps, who do I talk to about problems, phone number
      please,
      I want to speak to someone, coach doesn’t reply, coach not responding, is there an office, nobody
      is answering, who do I call,
      con quién tengo que hablar, necesito hablar con alguien, quién lleva las cuotas,
      talk to the boss, owner of the club, director, who is in charge of the juniors, safeguarding
      officer, welfare officer, office hours, letter to the club, address of the club, phone the club,
      face to face, email of the club,
      director, dueño, responsable de juveniles, delegado de protección, correo del club, dirección del
      club, secretaría,
      I want to complain, file a complaint,
      quiero quejarme, poner una queja, reclamación,
      the coach doesn’t answer, nobody answers me, no reply from the club, make a suggestion, idea for
      the club, feedback for the club, talk to somebody in charge,
      el entrenador no contesta, nadie me contesta, sugerencia para el club, hablar con alguien del
      club,
      call the club, phone number of the club, somebody has died, vote by proxy, referee didn’t come, llamar
      al club, teléfono del club, ha fallecido, voto delegado, no vino el árbitro,
      overcharged, charged too much, bill is too high, me han cobrado de más,
      treasurer, secretary, chairman, president, committee, administrators, who is in charge,
      who can help me, contact the club, ask the club, wrong bill, wrong invoice, complaint, offer help,
      volunteer, question about my payment, responsible person, contact person, chair, chairwoman,
      club president, club office, management, board members, head of the club, who is responsible,
      help from the club, bill is wrong, invoice is wrong, complain, talk to the treasurer,
      email the treasurer, I want to help, offer my help, whom to ask,
      tesorero, secretario, presidente, directiva, administradores, quién manda, contactar con el club,
      factura equivocada, queja, ofrecer ayuda, voluntario, persona de contacto, responsable del club,
      oficina, presidencia, la factura está mal, quiero ayudar, a quién pregunto,
      hablar con el tesorero, escribir al tesorero,
      press contact, newspaper, prensa, periódico,
      who is in charge of the bar, who do I tell, new on the committee, talk to the board, who decides,
      who looks after the kit, hablar con el presidente, hablar con la directiva, quién decide,
      quién se encarga,
      admins, board, contact club, junta, contacto del club,
      boss, jefe,
      contact the organiser, a quién aviso
    `,
  },
  {
    name: 'worries',
    icon: 'heart-outline',
    opens: { appPath: '/app/contacts/contactAdmins' },
    isHelp: true,
    words: `
      my dad hits me, my mother hurts me, afraid to go home, mi padre me pega, tengo miedo de ir a casa,
      child is missing, child ran away, my son didn’t come home, se ha perdido un niño, mi hijo no ha vuelto
      a casa,
      coach touches me, el entrenador me toca, somebody took a photo of me in the changing room, me han
      hecho una foto en el vestuario, nobody talks to me, nadie me habla, nadie me pasa el balón, I want to
      die, I hurt myself, quiero morirme, me hago daño,
      an adult writes to me, an adult wants to meet me, coach writes to me at night, coach wants me to keep
      a secret, un adulto me escribe, el entrenador me escribe por la noche, me pide que no lo cuente,
      an older boy bothers my daughter,
      other kids laugh at my son,
      coach humiliates players, trainer is aggressive, my kid doesn’t want to go because of a boy,
      un niño molesta a mi hija,
      pushed by another child,
      acoso,
      I feel uncomfortable with the coach, kid is excluded by teammates, what if a coach is abusive, my
      kid came home crying,
      le hacen el vacío, un entrenador le ha faltado al respeto, me preocupa mi hijo,
      inappropriate behavior, kids are picking on my daughter, my son is scared of the coach, bullied in
      the locker room, parent was drunk at the game,
      se ríen de mi hija, el entrenador chilla a los niños, le insultan en el vestuario,
      coach drinks, coach swears, coach hits, coach touched, kicked my son, spat at, stole, theft,
      drugs, alcohol, smoking, racist comment, sexist, threatened, blackmail, nude photos, stalking,
      self-harm, depressed, eating disorder, punished with running, fat-shamed, favourites, always on
      the bench, unfair treatment, fight between parents, referee was unfair,
      el entrenador bebe, dice palabrotas, robo, drogas, alcohol, comentario racista, machista,
      chantaje, fotos íntimas, depresión, castigo, favoritismo, trato injusto, pelea entre padres, el
      árbitro fue injusto,
      my daughter is the only girl, my child has no friends in the team, my son cries after training,
      left out by the others,
      mi hija es la única chica, no tiene amigos en el equipo, llora después del entrenamiento, lo dejan
      de lado,
      my child is being bullied, my son gets hit, somebody hurts my child, kids are mean to my son,
      afraid to go to training, coach shouts at the children, complain about the coach, coach is unfair,
      coach is rude, parent yells, parent shouts at me, rude parent, somebody is rude, racist, touched,
      safeguarding, welfare officer, child protection, report somebody, fight, somebody threatens me,
      le pegan a mi hijo, pegan a mi hija, le hacen bullying, se meten con mi hijo, tiene miedo de ir,
      el entrenador grita, queja del entrenador, el entrenador es injusto, un padre me grita, malas
      formas, racismo, insultan a mi hijo, protección de menores, delegado de protección, denunciar a
      alguien, pelea, me amenazan,
      coach is too strict, entrenador demasiado duro
    `,
  },
  {
    name: 'accident',
    icon: 'medkit-outline',
    opens: { appPath: '/app/contacts/contactAdmins' },
    isHelp: true,
    words: `
      broke my hand,
      me he roto la mano, se ha roto la muñeca,
      se ha partido el labio,
      emergency at the field, is my son insured,
      needs a doctor after the game,
      se ha caido entrenando, fue al hospital,
      tooth knocked out, dental, stitches, x-ray, physio, who is liable, insurance covers, claim form,
      ambulance bill, glasses broke, broken window, car was hit by a ball, fainted, heat stroke,
      bleeding, bandage, cast, crutches,
      diente roto, puntos, radiografía, fisioterapia, cubre el seguro, responsabilidad, gafas rotas,
      cristal roto, se ha desmayado, golpe de calor, sangre, escayola, muletas,
      concussion form, hurt his head, broken finger, went to the hospital, sprained ankle, medical bill,
      se ha dado un golpe, se ha torcido el tobillo, dedo roto, factura del hospital,
      accident report, injury at practice, injured at training, child got hurt, broken leg, broken arm,
      concussion, ambulance, hospital, who pays the doctor, sports insurance, insurance claim, report an
      injury, emergency,
      parte de accidente, accidente en el entrenamiento, se ha hecho daño, se ha roto la pierna, brazo
      roto, golpe en la cabeza, ambulancia, quién paga el médico, seguro deportivo, seguro de
      accidentes, urgencia
    `,
  },
  {
    name: 'clubhouse',
    icon: 'key-outline',
    opens: { appPath: '/app/contacts/contactAdmins' },
    // Gives false when `rights.clubAdmin` is true, and true otherwise, also when the flag is
    // undefined, because `!undefined` is true. The condition asks that a right is absent, whereas
    // the names in `needs` in other entries say what is required, so it takes a function here. It
    // applies to this entry alone and not to the page: `worries`, `accident` and `whoRunsClub`
    // open the same path without such a condition, so nothing in those entries depends on whether
    // the person is a club admin.
    isAvailable: ({ rights }) => !rights.clubAdmin,
    isHelp: true,
    words: `
      hall is double booked, doble reserva,
      use the kitchen, changing room code, get into the changing room, código del vestuario,
      stag party at the club, wedding party at the club,
      cancel my court, give my court to someone, shower is cold, broken light, lamp is broken, gym, anular
      la pista, la ducha está fría, no funciona la luz,
      abren los domingos,
      password for internet, can we practice alone on the pitch,
      dejan el campo para un cumple,
      can I use the gym,
      usar el gimnasio,
      is the bar open,
      está abierto el bar,
      vending machine, coffee, restaurant, menu, heating, lights, gate code, door code, alarm code,
      storage, shed, trailer, minibus, club bus, rent the bus, gym membership, sauna, weights room,
      machines, towel, lost locker key, toilet, wheelchair access, first aid kit,
      máquina de café, restaurante, calefacción, código de la puerta, alarma, almacén, remolque,
      furgoneta del club, sauna, sala de pesas, toalla, baño, silla de ruedas, botiquín,
      are dogs allowed, can we bring our dog, can I smoke there, is there a café,
      open on Sunday,
      se puede llevar perro, hay cafetería, se puede comer allí,
      book a court, book a pitch, reserve the gym, rent the clubhouse, clubhouse for my birthday party,
      hire a room, key for the gym, opening hours, when is the clubhouse open, wifi password, locker,
      toilets, showers, borrow balls, equipment of the club, floodlights,
      reservar pista, reservar el campo, alquilar el local, cumpleaños en el club, llave del pabellón,
      horario del club, cuándo abre, contraseña del wifi, taquilla, vestuario, duchas, pedir balones,
      material del club, luces,
      quien usa el gimnasio
    `,
  },
  {
    name: 'clubPapers',
    icon: 'id-card-outline',
    opens: { appPath: '/app/contacts/contactAdmins' },
    // Only `clubAdmin` counts here. Somebody with `isManager` or `canManageMembers` but without
    // `clubAdmin` still gets true, so these two rights, which other entries name in `needs`, don't
    // switch this entry off. The function takes `rights` out of its argument and reads a property
    // of it at once, so a call without `rights` would throw a TypeError instead of giving false.
    isAvailable: ({ rights }) => !rights.clubAdmin,
    isHelp: true,
    words: `
      título de entrenador,
      police check, background check for coaches, medical certificate expires, certificate runs out, first
      aid certificate, coaching licence expires, play for two clubs, certificado de delitos sexuales, caduca
      el certificado, caduca la licencia, jugar en dos clubes,
      note for the teacher,
      tramitar la ficha,
      ficha del jugador,
      letter saying my son plays here, transfer to a different club, fill in for school absence,
      need a certificate, proof of membership for my employer, transfer papers,
      papeles para cambiar de club,
      visa letter, scholarship letter, recommendation letter, reference from the coach, proof that I
      play here, birth certificate, passport copy, id card of my child, medical certificate for the
      league, registration with the federation, eligible to play, suspended by the league, international
      transfer, work permit,
      carta de recomendación, partida de nacimiento, dni del niño, fotocopia del dni, certificado médico
      para la liga, inscripción en la federación, sanción de la federación,
      player pass, player licence, license expired, federation card, registration number, insurance
      number, insurance card, transfer to another club, release, certificate for school, confirmation
      for my school, letter for my employer, letter for the tax office, childcare tax credit,
      confirmation that my child plays here, contract, coaching licence,
      ficha federativa, licencia federativa, licencia caducada, número de licencia, número del seguro,
      tarjeta del seguro, traspaso a otro club, carta de libertad, certificado para el colegio,
      justificante para el instituto, certificado para el trabajo, certificado del club, contrato
    `,
  },
  {
    name: 'helpOut',
    icon: 'hand-left-outline',
    opens: { appPath: '/app/contacts/contactAdmins' },
    isHelp: true,
    words: `
      referee course, coaching course, become youth coach, curso de árbitro, curso de entrenador,
      hace falta gente,
      puedo ayudar en algo,
      work at the snack bar,
      donate my time, I can ref, necesitáis gente,
      llevar algo de comer,
      help with the bbq, how do I volunteer for concessions, need any help at the game,
      scorekeeper, linesman, timekeeper, grill, barbecue duty, bake sale, fundraiser help, paint the
      clubhouse, cut the grass, gardening, treasurer job, join the board, be on the committee, parent
      rep, team parent, offer a room, sponsor a team, fix the website,
      anotador, juez de línea, pintar el local, cortar el césped, delegado de equipo, madre
      delegada, entrar en la junta,
      I want to coach my son’s team, coach a team, help the coach,
      quiero entrenar al equipo de mi hijo, ayudar al entrenador,
      work hours for the club, volunteer hours, clean the clubhouse, wash the jerseys,
      drive the bus,
      quién necesita ayuda, echar una mano, limpiar el local, lavar las camisetas,
      volunteer, I want to help, help at the tournament, become a referee, become a coach, be an
      assistant coach, run for the board, join the committee, help at the bar, bake a cake, offer help,
      ayudar, quiero ayudar, ayudar en el torneo, ser árbitro, ser entrenador, entrar en la directiva,
      ayudar en el bar, hacer una tarta, voluntario,
      want to do something, quiero colaborar,
      join the helpers, do something for the club,
      help at the party, help at the festival, ayudar en la fiesta
    `,
  },
  {
    name: 'membershipKind',
    icon: 'swap-horizontal-outline',
    opens: { appPath: '/app/contacts/contactAdmins' },
    isHelp: true,
    words: `
      retire from playing, stop playing but stay a member, seguir de socio sin jugar,
      come back after a year, rejoin the club, my daughter wants to come back, volver al club, quiere volver
      a jugar,
      take back my cancellation, cancelled by mistake, when does my membership end, anular mi baja,
      change plan, pause for the winter,
      cambiar el tipo de cuota,
      how long is it valid,
      congelar la cuota,
      parar unos meses, just want to be a fan member,
      hasta cuando soy socio,
      switch to family plan,
      upgrade, downgrade, silver, gold, social member, honorary member, lifetime member, couple
      membership, gym only, summer only, half year,
      socio de honor, vitalicio, solo verano, medio año, pareja,
      membership expired, membership card expired,
      cuota caducada,
      trial month, trial membership,
      mes de prueba,
      pause my membership, take a break, freeze my membership, passive member, only a supporter, change
      to family membership, change my membership, wrong membership, how long am I a member, member
      since, when does my membership end, renew my membership,
      pausar la cuota, socio pasivo, solo simpatizante, cambiar a cuota familiar, cambiar de cuota,
      cuánto llevo de socio, socio desde, cuándo caduca mi cuota, renovar la cuota
    `,
  },
  {
    name: 'addMember',
    title: 'adminMenu.addMembers',
    icon: 'person-add-outline',
    opens: { funcName: 'addContact' },
    needs: ['isManager'],
    askInstead: 'administrator',
    words: `
      new member, new player, invite somebody, add a player, add a coach, bring in members,
      register somebody, sign up a child, enlist, invite people, invite members, invite coaches,
      send invitation, new coach, get people into the app, add people, add new kid, recruit members,
      miembro nuevo, jugador nuevo, invitar a alguien, añadir un jugador, añadir un entrenador,
      dar de alta, apuntar a alguien, invitar gente, invitar miembros, invitar entrenadores,
      enviar invitación, meter gente,
      invite parents, invite coaches, invitar a los padres, invitar a las familias,
      get parents on board, sign up a coach, somebody joined late, put a new boy in,
      register a family for them, add a grandparent, new signing, add players by hand, fresh recruits,
      meter jugadores, meter a los jugadores, meter a un niño, ha llegado uno nuevo, fichaje, añadir a mano,
      apuntar a un chico nuevo, que se unan los padres,
      new parent, new family, add kid, add a child, add a mum, add people by hand, missing player,
      register a player, bring in a coach, niño nuevo, familia nueva, añadir niño, apuntar jugador,
      registrar jugador, meter socio, socio nuevo, alta nueva,
      team needs adding people, three new girls, incorporar a alguien, invito a un entrenador,
      dos niñas nuevas, cómo invito,
      que entren los entrenadores
    `,
  },
  {
    name: 'joinLink',
    icon: 'share-social-outline',
    opens: { funcName: 'shareClub' },
    needs: ['canManageMembers'],
    askInstead: 'administrator',
    words: `
      invitar a otra familia, how do new people join,
      apuntar a un vecino,
      how can my neighbor sign up,
      invitation link, join code, qr code to join, poster, how can people join, sign-up link,
      invite a friend, my friend wants to join, registration link, recruit, link for new members, how can new players join, share club link,
      let people join, link for a flyer,
      enlace de invitación, código para apuntarse, cómo se apunta la gente, cartel,
      invitar a un amigo, mi amiga quiere apuntarse, enlace de inscripción, enlace para nuevos, compartir enlace, que se apunte la gente,
      link for parents to sign up, link for a whatsapp group, enlace para los padres, enlace para el grupo de whatsapp,
      send the sign-up page, link to register, whatsapp invite, bring people over from whatsapp,
      how do parents register, open day link, put registration on our website, flyer for school,
      stop people joining, close the sign-up, switch off the link, people use an old link,
      mandar el enlace de inscripción, pasar el enlace, folleto para el colegio, cómo se apuntan los padres,
      cerrar las inscripciones del club,
      sign up page, join page, registration page, club link, share the club, share link, qr, qr code,
      barcode, get new members, find new members, link de inscripción, enlace del club,
      página de inscripción, código qr, captar socios, hide the club for now,
      register online, online form link, advertise the club sign up, que se registren solos,
      propaganda del club, dónde se apuntan,
      where is the invite link,
      get members in, conseguir socios
    `,
  },
  {
    name: 'inviteAgain',
    icon: 'mail-outline',
    opens: { appPath: '/app/contacts' },
    needs: ['isManager'],
    isHelp: true,
    words: `
      resend the invitation, invitation not arrived, invite somebody again, did not get the invite,
      never got the email, invitation lost, send the invite again, remind people to install the app,
      reenviar la invitación, no le ha llegado la invitación, no le llega el correo, invitar otra vez,
      no ha recibido el correo, volver a invitar,
      remind them to sign up, people who haven’t joined yet, still hasn’t installed the app,
      parent gets nothing, he never answered the invitation, send the link once more,
      no se ha apuntado todavía, quién falta por apuntarse, no ha aceptado la invitación,
      un padre no recibe nada, recordar que se registren,
      resend, invite again, not joined yet, not registered, pending invitations, didn’t get it,
      wrong email in the invitation, reminder to join, take back an invitation, reenviar,
      no se ha registrado, invitaciones pendientes, no ha entrado, correo equivocado en la invitación,
      email went to spam, invite expired, poke people who did not join, no encuentra el correo,
      insistir a los que faltan,
      get parents on the app
    `,
  },
  {
    name: 'clubVote',
    icon: 'hand-left-outline',
    opens: { appPath: '/app/contacts/contactAdmins' },
    // The same test is written out in `clubhouse`, `clubPapers` and here, with no shared helper.
    // To change who is left out, edit all three, or they stop agreeing with each other. The result
    // is worked out from the `rights` of each call and nothing is remembered, so a person whose
    // `clubAdmin` changes from false to true gets true before the change and false at the next
    // call.
    isAvailable: ({ rights }) => !rights.clubAdmin,
    isHelp: true,
    words: `
      vote at the general meeting, vote for somebody else, proxy vote, can’t come to the meeting but want to
      vote, propose something for the meeting, put something on the agenda, who can vote, am I allowed to
      vote,
      votar en la asamblea, delegar mi voto, votar por otra persona, no puedo ir a la asamblea, proponer
      algo para la asamblea, quién puede votar
    `,
  },
] satisfies SearchEntry[];
