// Names that nearly every header mentions; include this instead of their headers.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

template <class T> class Ref;
template <class... Args> class Event;
template <class Signature> class Callback;
template <class T> class Task;
template <class T> struct TypeTableOf;          // a class with private fields in its table names this a friend
class Routine;
class CancellationToken;

class Living;
class Object;
class Component;
class Scene;
class Template;
class Tween;
class Spline;
class Collider;

class Material;
class Mesh;
class Sprite;
class Camera;
class MeshRenderer;

class RectTransform;
class Canvas;
class CanvasGroup;
class Image;
class Label;
class Button;
class ScrollView;
class AudioSource;

class DateTime;
class TimeSpan;
class JsonValue;
struct TypeInfo;
