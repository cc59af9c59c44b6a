// What a published page can do beyond being read. Without it all texts are there.
