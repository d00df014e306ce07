#pragma once

// Keeps a flag up while it lives, however its scope or its routine ends.
struct RaisedFlag {
    explicit RaisedFlag(bool& flag) : flag(flag) { flag = true; }
    ~RaisedFlag() { flag = false; }
    RaisedFlag(const RaisedFlag&) = delete;
    bool& flag;
};
