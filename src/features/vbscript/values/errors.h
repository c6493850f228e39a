#pragma once

#include <QString>

namespace vbs {

/// The numbers that scripts read from `Err.Number`. From 1001 on they are faults of the script's text.
enum class Fault : int {
    InvalidArgument = 5,
    Overflow = 6,
    OutOfMemory = 7,
    SubscriptOutOfRange = 9,
    ArrayFixed = 10,
    DivisionByZero = 11,
    TypeMismatch = 13,
    OutOfStringSpace = 14,
    OutOfStackSpace = 28,
    BadFileName = 52,
    FileNotFound = 53,
    BadFileMode = 54,
    DeviceError = 57,
    FileExists = 58,
    DiskFull = 61,
    InputPastEnd = 62,
    TooManyFiles = 67,
    DeviceUnavailable = 68,
    PermissionDenied = 70,
    PathNotFound = 76,
    ObjectNotSet = 91,
    InvalidUseOfNull = 94,
    ObjectRequired = 424,
    CannotCreateObject = 429,
    NoSuchMember = 438,
    ActionNotSupported = 445,
    LocaleNotSupported = 447,
    ArgumentNotOptional = 449,
    WrongArgumentCount = 450,
    NotACollection = 451,
    DuplicateKey = 457,
    InvalidPicture = 481,
    VariableUndefined = 500,
    IllegalAssignment = 501,
    UnqualifiedReference = 505,
    ClassNotDefined = 506,
    TooComplex = 1001,
    Syntax = 1002,
    ExpectedOpening = 1005,
    ExpectedClosing = 1006,
    ExpectedBracket = 1007,
    ExpectedIdentifier = 1010,
    ExpectedEquals = 1011,
    ExpectedIf = 1012,
    ExpectedTo = 1013,
    ExpectedEnd = 1014,
    ExpectedFunction = 1015,
    ExpectedSub = 1016,
    ExpectedThen = 1017,
    ExpectedWend = 1018,
    ExpectedLoop = 1019,
    ExpectedNext = 1020,
    ExpectedCase = 1021,
    ExpectedSelect = 1022,
    ExpectedExpression = 1023,
    ExpectedStatement = 1024,
    ExpectedEndOfStatement = 1025,
    ExpectedInteger = 1026,
    ExpectedWith = 1029,
    InvalidNumber = 1031,
    InvalidCharacter = 1032,
    UnterminatedString = 1033,
    InvalidMe = 1037,
    InvalidExit = 1039,
    NameRedefined = 1041,
    ParenthesesInCall = 1044,
    ExpectedLiteral = 1045,
    ExpectedIn = 1046,
    ExpectedClass = 1047,
    ExpectedAccessor = 1049,
    ExpectedProperty = 1050,
    SeveralDefaults = 1052,
    RegExpSyntax = 5017,
    ElementNotFound = 32811,
};

/// Counted from 1; line 0 is "not known".
struct Position {
    int line = 0;
    int column = 0;
};

/// Thrown by whatever a script calls. `On Error Resume Next` catches it.
struct Error {
    int number = 0;
    QString description = {};
    QString source = {};
    Position position = {};
    bool inText = false; ///< the text could not be compiled, and nothing has run
    QString helpFile = {};
    int helpContext = 0;
};

/// The standard text, or "Unknown runtime error".
QString DescribeError(int number);

/// The subject, such as the name of a variable, is added to the standard text.
[[noreturn]] void Raise(Fault fault, const QString& subject = {});
[[noreturn]] void RaiseInText(Fault fault, Position position);

} // namespace vbs
