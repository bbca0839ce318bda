// Libraries may fork this program to do something beside it, such as showing a message box.
#pragma once

// While one lives, what its thread forks ends with us, and at any signal that asks a program to end.
class TiedForks {
public:
    TiedForks();
    ~TiedForks();
    TiedForks(const TiedForks&) = delete;
    TiedForks& operator=(const TiedForks&) = delete;
};
