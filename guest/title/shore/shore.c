#include "guest/title/shore/shore.h"

static Scene shore(Scene scene) {
    if (scene == SCENE_FILM) film_play();
    return title_run();
}

OVERLAY(shore);
